import type { HostImage } from "../../host";

const MAX_WIDTH = 1920;
const MAX_BYTES = 140_000;
const ATTEMPTS = 6;
const QUALITY = 80;

const withWidth = (image: HostImage, width: number): HostImage => {
  const size = image.size();
  return image.resize({ width, height: Math.max(1, Math.round((size.height * width) / size.width)) });
};

/** The picture as a JPEG small enough for a report, or null when it does not get small enough. */
export async function reportJpeg(picture: HostImage): Promise<Uint8Array | null> {
  let image = picture.size().width > MAX_WIDTH ? withWidth(picture, MAX_WIDTH) : picture;
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const jpeg = await image.toJpeg(QUALITY);
    if (jpeg.length <= MAX_BYTES) return jpeg;
    image = withWidth(image, Math.max(1, Math.floor(image.size().width / 2)));
  }
  return null;
}
