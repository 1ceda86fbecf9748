import { sha256 } from "../values/sha256";

const TAG = "mivo:onboarding-handover:v1";

/**
 * The id of something that a proposal leads to. The same parts always give the same one, so that a repeated attempt
 * finds what an earlier one made. Stored records hold these ids: the text that is digested must never change.
 */
export async function onboardingHandoverId(...parts: readonly string[]): Promise<string> {
  const hex = (await sha256(JSON.stringify([TAG, ...parts]))).slice(0, 32);
  const variant = ((Number.parseInt(hex.charAt(16), 16) & 0b11) | 0b1000).toString(16);
  const marked = `${hex.slice(0, 12)}8${hex.slice(13, 16)}${variant}${hex.slice(17)}`;
  return marked.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, "$1-$2-$3-$4-$5");
}
