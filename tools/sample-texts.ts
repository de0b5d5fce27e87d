// What the sample family wrote and received.

import type { Drawing, Scene } from './sample-photos';

export interface SampleMoment {
  who: 'ava' | 'theo' | 'june' | null;
  type: string;
  text: string;
  photo?: Scene;
  drawing?: Drawing;
  /** The photo is a still of a clip. */
  clip?: true;
  folder?: 'beach' | 'words' | 'school' | 'later';
  tags?: ('nana' | 'grandad' | 'pete')[];
  /** Captured by the co-parent. */
  byBen?: true;
}

/** Two years, oldest first. */
export const moments: SampleMoment[] = [
  {
    who: 'june',
    type: 'first',
    photo: 'garden',
    text: 'Let go of the fence, took four steps and sat down as if that had been the plan.',
  },
  {
    who: 'theo',
    type: 'quote',
    text: '“When I’m big you can be the little one, and I’ll carry you.”',
    folder: 'words',
  },
  {
    who: 'ava',
    type: 'moment',
    photo: 'forest',
    text: 'Found the creek behind the oval. One shoe lost, three frogs met.',
  },
  { who: 'ava', type: 'drawing', drawing: 'boat', text: 'The boat we will buy when I am ten' },
  {
    who: 'theo',
    type: 'school',
    photo: 'table',
    text: 'First morning at kindy. He waved before I did.',
    folder: 'school',
  },
  {
    who: null,
    type: 'moment',
    photo: 'sea',
    text: 'First weekend at the beach house. There will be sand in every bag for a month.',
    folder: 'beach',
  },
  { who: 'june', type: 'first', text: 'First word that wasn’t “no”. It was “more”.', folder: 'words' },
  {
    who: 'ava',
    type: 'milestone',
    photo: 'hills',
    text: 'Her first proper hill, and she still had breath to argue about lunch.',
  },
  { who: 'theo', type: 'drawing', drawing: 'house', text: 'Our house, with everybody outside' },
  { who: 'ava', type: 'quote', text: '“I don’t need a plan. I have a torch.”' },
  { who: 'theo', type: 'drawing', drawing: 'rocket', text: 'Rocket. The window is for the cat' },
  {
    who: 'theo',
    type: 'moment',
    photo: 'rain',
    text: 'Forty minutes in one puddle. We were late for everything and nobody minded.',
    byBen: true,
  },
  { who: 'june', type: 'photo', photo: 'meadow', text: '' },
  {
    who: null,
    type: 'first',
    photo: 'night',
    text: 'First night in the tent. Theo heard a bear. It was Ben.',
  },
  { who: 'june', type: 'moment', text: 'Told the whole bus whose pants she was wearing.', folder: 'later' },
  {
    who: 'ava',
    type: 'school',
    text: 'Read a whole chapter aloud without stopping, then asked who was going to read to her.',
  },
  {
    who: 'ava',
    type: 'milestone',
    photo: 'party',
    text: 'Eight! Nine girls, one cake and a treasure hunt that ended on the roof of the shed.',
  },
  {
    who: 'theo',
    type: 'quote',
    text: '“The moon is following us because it likes our car.”',
    folder: 'words',
  },
  {
    who: 'june',
    type: 'moment',
    photo: 'lake',
    text: 'Threw every stone she could lift into the lake and thanked it each time.',
  },
  { who: 'june', type: 'drawing', drawing: 'whale', text: 'A whale. The blue is also whale' },
  { who: 'ava', type: 'drawing', drawing: 'cat', text: 'Biscuit, who would not sit still' },
  {
    who: 'june',
    type: 'milestone',
    photo: 'party',
    text: 'Two today. Blew at the candles, the plates and Grandad.',
    tags: ['nana', 'grandad'],
  },
  {
    who: null,
    type: 'moment',
    photo: 'hills',
    text: 'Up to the lookout before breakfast. Everyone complained until the top.',
    byBen: true,
  },
  {
    who: 'theo',
    type: 'first',
    photo: 'sea',
    text: 'Swam from Ben to me with his face in the water.',
    folder: 'beach',
  },
  {
    who: 'ava',
    type: 'moment',
    photo: 'kite',
    text: 'Built it from a broom handle and a shower curtain. It flew.',
  },
  { who: 'ava', type: 'drawing', drawing: 'family', text: 'Everybody on the hill, in order of age' },
  { who: 'june', type: 'quote', text: '“Don’t help me. I’m doing it wrong by myself.”', folder: 'words' },
  {
    who: 'theo',
    type: 'milestone',
    photo: 'party',
    text: 'Six. He asked for a cake shaped like a six, “so everyone knows”.',
  },
  { who: null, type: 'photo', photo: 'sea', text: '', folder: 'beach' },
  {
    who: 'ava',
    type: 'school',
    text: 'Came home with the class snail for the weekend. Its name is Express.',
    folder: 'school',
  },
  {
    who: 'theo',
    type: 'moment',
    photo: 'garden',
    text: 'Measured himself against the sunflowers. They won.',
  },
  {
    who: 'june',
    type: 'moment',
    photo: 'forest',
    text: 'Carried the same stick the whole way and wept when it had to stay outside.',
  },
  {
    who: 'ava',
    type: 'first',
    photo: 'table',
    text: 'Made pancakes from start to finish, including the smoke.',
  },
  {
    who: 'ava',
    type: 'moment',
    text: 'Cut her own fringe the evening before the school photo. The photo is in the blue box.',
    folder: 'later',
  },
  {
    who: 'theo',
    type: 'drawing',
    drawing: 'family',
    text: 'All of us. June is small because she is far away',
  },
  { who: 'theo', type: 'drawing', drawing: 'whale', text: 'Blue whale, life-sized' },
  {
    who: 'theo',
    type: 'moment',
    photo: 'rain',
    text: 'Walked to school under one umbrella. He held it over his shoes.',
    byBen: true,
  },
  {
    who: null,
    type: 'moment',
    photo: 'lake',
    text: 'Last swim before the drive home. Nobody wanted to be the first one out.',
  },
  { who: 'june', type: 'first', text: 'Used the potty, bowed, and asked where everybody was.' },
  { who: 'ava', type: 'quote', text: '“I’m not tired, my eyes are just resting from looking.”' },
  {
    who: 'theo',
    type: 'first',
    photo: 'table',
    text: 'Lost his first tooth in an apple, and the apple in the garden.',
  },
  {
    who: 'ava',
    type: 'milestone',
    photo: 'meadow',
    text: 'Scored her first goal and looked round to see whether it counted.',
    byBen: true,
  },
  { who: null, type: 'photo', photo: 'meadow', text: '' },
  {
    who: 'june',
    type: 'moment',
    photo: 'night',
    text: 'Said good night to every star she could see. We were out there a while.',
  },
  { who: 'june', type: 'drawing', drawing: 'house', text: 'The moon’s house' },
  {
    who: 'theo',
    type: 'school',
    text: 'Can write his name. It is now on the wall, the cat’s bowl and the car.',
    folder: 'school',
  },
  {
    who: 'ava',
    type: 'moment',
    photo: 'sea',
    text: 'She and Nana walked to the rocks and back and won’t say what they talked about.',
    folder: 'beach',
    tags: ['nana'],
  },
  { who: 'june', type: 'drawing', drawing: 'rainbow', text: 'Rainbow for Nana' },
  {
    who: 'ava',
    type: 'milestone',
    photo: 'party',
    text: 'Nine. Four friends slept over. “Slept.”',
  },
  { who: 'theo', type: 'quote', text: '“If you eat breakfast for dinner, is it tomorrow?”', folder: 'words' },
  {
    who: null,
    type: 'moment',
    photo: 'kite',
    text: 'Too much wind for a picnic, exactly enough for the kite.',
  },
  { who: 'june', type: 'first', text: 'Put on her own shoes. Wrong feet; the whole street was told.' },
  {
    who: 'theo',
    type: 'moment',
    photo: 'forest',
    text: 'Built a bridge over the creek that held everybody but Uncle Pete.',
    tags: ['pete'],
  },
  {
    who: 'ava',
    type: 'school',
    photo: 'garden',
    text: 'Her sunflower came second at the school fair. She has asked for the names of the judges.',
    folder: 'school',
  },
  { who: 'ava', type: 'drawing', drawing: 'flower', text: 'My sunflower and me. She is taller' },
  { who: 'june', type: 'photo', photo: 'garden', text: '' },
  {
    who: null,
    type: 'moment',
    photo: 'party',
    text: 'Grandad’s seventieth. Three generations, one very long photo, nobody looking at the camera.',
    tags: ['nana', 'grandad', 'pete'],
  },
  {
    who: 'june',
    type: 'milestone',
    photo: 'party',
    text: 'Three! She has been telling people that she is “three and everything”.',
    tags: ['nana'],
  },
  {
    who: 'theo',
    type: 'milestone',
    photo: 'meadow',
    text: 'Rode without the little wheels. He let go of me first.',
  },
  {
    who: 'theo',
    type: 'moment',
    text: 'Asked his swimming teacher to marry him. She is thinking about it.',
    folder: 'later',
  },
  {
    who: 'ava',
    type: 'moment',
    photo: 'table',
    text: 'Baked bread with Ben. It is a heavy bread.',
    byBen: true,
  },
  { who: 'june', type: 'quote', text: '“I love you even when you’re on the phone.”', folder: 'words' },
  { who: null, type: 'photo', photo: 'sea', text: '', folder: 'beach' },
  {
    who: 'theo',
    type: 'school',
    photo: 'table',
    text: 'Read the whole back of the cereal box. There were facts.',
    folder: 'school',
  },
  {
    who: 'ava',
    type: 'first',
    photo: 'hills',
    text: 'Walked to the corner shop and back on her own. Six minutes. I counted.',
  },
  { who: 'june', type: 'moment', photo: 'rain', text: 'Found out that umbrellas are also boats.' },
  { who: 'june', type: 'drawing', drawing: 'flower', text: 'Flower with a lot of yellow' },
  {
    who: null,
    type: 'moment',
    photo: 'night',
    clip: true,
    text: 'Marshmallows in the back yard, because the forest was too far for a school night.',
    byBen: true,
  },
  {
    who: 'ava',
    type: 'milestone',
    photo: 'sea',
    text: 'Caught a wave all the way to the sand, stood up and looked for us.',
    folder: 'beach',
  },
  { who: 'june', type: 'quote', text: '“The wind is just the sky running.”', folder: 'words' },
  { who: 'theo', type: 'drawing', drawing: 'rocket', text: 'New rocket. It has brakes now' },
  {
    who: 'theo',
    type: 'milestone',
    photo: 'lake',
    text: 'Rode to the end of the jetty and back without stopping once. He told everyone he met.',
    tags: ['nana', 'pete'],
  },
];

export const recipes = [
  {
    list: 'rl-seed-cooking',
    text: 'Nana’s chicken soup',
    photo: true,
    ingredients:
      '1 whole chicken\n3 carrots\n2 sticks celery\n1 onion, halved\n1 bay leaf\n250 g small pasta\nSalt, pepper, parsley',
    method:
      'Cover the chicken, onion, celery and bay leaf with cold water and bring to a simmer.\nSkim, then leave it alone for an hour and a half.\nTake the meat off the bones.\nCook the carrots and the pasta in the broth, then put the meat back.\nParsley at the end, and somebody with a cold at the table.',
  },
  {
    list: 'rl-seed-cooking',
    text: 'Friday pizza',
    ingredients:
      '500 g flour\n7 g dry yeast\n320 ml warm water\n2 tbsp olive oil\n2 tsp salt\nTomato passata\nMozzarella\nWhatever each child accepts this week',
    method:
      'Mix and knead for eight minutes, then let it rise for an hour.\nOven as hot as it goes.\nRoll out, top lightly, bake ten minutes.',
  },
  {
    list: 'rl-seed-baking',
    text: 'Ava’s pancakes',
    photo: true,
    ingredients: '2 cups self-raising flour\n2 eggs\n1¾ cups milk\n1 tbsp sugar\nButter for the pan',
    method: 'Whisk everything but the butter.\nMedium heat. Turn when the bubbles stay open.\nOpen a window.',
  },
  {
    list: 'rl-seed-baking',
    text: 'Banana bread',
    ingredients:
      '3 very ripe bananas\n125 g butter, melted\n¾ cup brown sugar\n2 eggs\n1¾ cups self-raising flour\n1 tsp cinnamon',
    method:
      'Mash the bananas, stir in butter, sugar and eggs.\nFold in flour and cinnamon.\n50 minutes at 175 °C.',
  },
  {
    list: 'rl-seed-your',
    text: 'Beach house fish',
    ingredients: '4 fillets of whatever is fresh\n1 lemon\nButter\nCapers\nNew potatoes',
    method:
      'Potatoes on first.\nHot pan, butter, three minutes a side.\nLemon and capers into the pan juices.',
  },
];
