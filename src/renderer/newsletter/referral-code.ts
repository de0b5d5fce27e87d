// The code by which friends of the family find the app: made once from the first child's name.

import { saveConfig, state } from '../core/state';

export function referralCode(): string {
  if (!state.config.referralCode) {
    const name = state.family[0]?.name ?? '';
    const letters = name
      .slice(0, 4)
      .toUpperCase()
      .replace(/[^A-Z]/g, '');
    state.config.referralCode = `${letters || 'FAM'}${1000 + Math.floor(Math.random() * 9000)}`;
    void saveConfig();
  }
  return state.config.referralCode;
}

/** The web site, which learns by the code who sent the visitor. */
export function shareUrl(code = referralCode()): string {
  const site = new URL('/', kinhavenSettings.webSite);
  site.searchParams.set('ref', code);
  return site.href;
}
