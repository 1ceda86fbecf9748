// The makers' signature is the last member of a package, which Debian's own tools pass over: it goes wherever the file goes.
import { createHash, createPublicKey, sign, verify } from "node:crypto";

const SIGNATURE_BYTES = 64;
const HEADER = Buffer.from(`_mivo-signature 0           0     0     100644  ${SIGNATURE_BYTES}        \`\n`);

/** Tells what is signed, so that nothing else which the makers sign with their key can pass for a package. */
const statement = (content) =>
  Buffer.from(`Mivo package for Debian, SHA-512 ${createHash("sha512").update(content).digest("hex")}`);

/** @param privateKey an Ed25519 key */
export const signPackage = (content, privateKey) =>
  Buffer.concat([content, HEADER, sign(null, statement(content), privateKey)]);

/** The form in which settings and packages name a public key, also that of a private one. */
export const publicKeyText = (key) =>
  createPublicKey(key).export({ type: "spki", format: "der" }).toString("base64");

/** What was signed, or nothing where it was not signed with the private half of this key. */
export function openPackage(file, publicKey) {
  const end = file.length - HEADER.length - SIGNATURE_BYTES;
  if (end < 0 || !file.subarray(end, -SIGNATURE_BYTES).equals(HEADER)) return undefined;
  const content = file.subarray(0, end);
  const key = createPublicKey({ key: Buffer.from(publicKey, "base64"), type: "spki", format: "der" });
  return verify(null, statement(content), key, file.subarray(-SIGNATURE_BYTES)) ? content : undefined;
}
