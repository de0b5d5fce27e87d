// What the app says of itself, as a search finds it: typing a question finds its answer.

import { hayOf, SNIPPET, type SearchRecord } from '../search/records';
import { _faqA, _faqShow, APP_FAQ, wordsOf } from './questions';
import { _helpCards, _helpTitle, linesOf } from './topics';

const ASKED_OF_CARDS = 'how do i how to where is where do i find help guide what is can my our';
const ASKED_OF_QUESTIONS = 'faq question help how do i privacy support can my our';

export function helpRecords(): SearchRecord[] {
  return [...cardRecords(), ...questionRecords()];
}

function cardRecords(): SearchRecord[] {
  return _helpCards().map((card, helpIdx) => {
    const words = linesOf(card).join(' ');
    return record(_helpTitle(card.topic), 'App help', words, hayOf(card.topic, words, ASKED_OF_CARDS), {
      helpIdx,
    });
  });
}

function questionRecords(): SearchRecord[] {
  return APP_FAQ.flatMap((row, faqIdx) => {
    if (!_faqShow(row)) return [];
    const { cat, q } = row;
    const answer = wordsOf(_faqA(row));
    return record(q, `${cat} · FAQ`, answer, hayOf(q, answer, cat, ASKED_OF_QUESTIONS, row.also), { faqIdx });
  });
}

function record(
  title: string,
  subtitle: string,
  words: string,
  hay: string,
  nav: SearchRecord['nav'],
): SearchRecord {
  return { kind: 'help', ts: 0, icon: '❓', title, subtitle, snippet: words.slice(0, SNIPPET), hay, nav };
}
