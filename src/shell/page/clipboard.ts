export async function readClipboard(what: 'text' | 'picture'): Promise<string | null> {
  if (what === 'text') return navigator.clipboard.readText();
  for (const item of await navigator.clipboard.read()) {
    if (!item.types.includes('image/png')) continue;
    const picture = await item.getType('image/png');
    return new Promise((resolve) => {
      const reader = new FileReader();
      reader.addEventListener('load', () => resolve((reader.result as string).split(',')[1]!));
      reader.readAsDataURL(picture);
    });
  }
  return null;
}

export function writeClipboard(text: string): Promise<void> {
  return navigator.clipboard.writeText(text);
}
