/** A code to scan, as the address of a PNG picture. Rejects when the text is too long for one. */
export async function qrPicture(
  text: string,
  look: { width: number; margin: number; dark: string; light: string },
): Promise<string> {
  const { default: QRCode } = await import('qrcode');
  const { dark, light, ...size } = look;
  return QRCode.toDataURL(text, { ...size, color: { dark, light } });
}
