/** Whether a picture stands still, so that drawing it anew loses nothing. What cannot be told counts as moving. */
export function isStillImage(bytes: Uint8Array, mediaType: string): boolean {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  switch (mediaType) {
    case "image/jpeg":
      return true;
    case "image/png":
      return isStillPng(view);
    case "image/webp":
      return isStillWebp(view);
    case "image/heic":
      return isStillHeic(view);
    default:
      return false;
  }
}

const PNG_SIGNATURE = "\x89PNG\r\n\x1a\n";
/** The second bit of a WebP's flags. */
const ANIMATED = 2;
const STILL_BRANDS = ["heic", "heix"];
const SEQUENCE_BRANDS = ["hevc", "hevx", "msf1"];

function textAt(view: DataView, offset: number, length = 4): string {
  const end = Math.min(offset + length, view.byteLength);
  let text = "";
  for (let index = offset; index < end; index += 1) text += String.fromCharCode(view.getUint8(index));
  return text;
}

function isStillPng(view: DataView): boolean {
  if (textAt(view, 0, 8) !== PNG_SIGNATURE) return false;
  for (let offset = 8; offset + 12 <= view.byteLength; ) {
    const next = offset + 12 + view.getUint32(offset);
    const type = textAt(view, offset + 4);
    if (next > view.byteLength || type === "acTL") return false;
    if (type === "IEND") return true;
    offset = next;
  }
  return false;
}

function isStillWebp(view: DataView): boolean {
  const isWhole =
    textAt(view, 0) === "RIFF" &&
    textAt(view, 8) === "WEBP" &&
    view.getUint32(4, true) + 8 === view.byteLength;
  if (!isWhole) return false;
  for (let offset = 12; offset + 8 <= view.byteLength; ) {
    const size = view.getUint32(offset + 4, true);
    const next = offset + 8 + size + (size % 2);
    const type = textAt(view, offset);
    if (next > view.byteLength || type === "ANIM" || type === "ANMF") return false;
    if (type === "VP8X" && size > 0 && (view.getUint8(offset + 8) & ANIMATED) !== 0) return false;
    offset = next;
  }
  return true;
}

function isStillHeic(view: DataView): boolean {
  const size = view.byteLength < 16 ? 0 : view.getUint32(0);
  if (textAt(view, 4) !== "ftyp" || size < 16 || size > view.byteLength || size % 4 !== 0) return false;
  const brands = [textAt(view, 8)];
  for (let offset = 16; offset < size; offset += 4) brands.push(textAt(view, offset));
  return (
    brands.some((brand) => STILL_BRANDS.includes(brand)) &&
    !brands.some((brand) => SEQUENCE_BRANDS.includes(brand))
  );
}
