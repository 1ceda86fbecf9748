/*
 * Checks both directions of naming documents in a message: reading a block by its markers, and
 * writing one that reads back to the same text and targets. The older list without tags has its
 * own table, since only the attachments can tell there whether the app wrote it. Wherever a text
 * does not qualify, the readers must give null and not a partial result.
 */
import { expect, it } from "vitest";
import {
  appendSharedDocuments,
  matchMessageMarkers,
  matchPlainSharedDocuments,
  parseMessageMarkers,
  parseSharedDocumentsBlock,
  SHARED_DOCUMENTS_END,
  SHARED_DOCUMENTS_LINE,
  SHARED_DOCUMENTS_START,
} from "./shared-documents";

const block = (...lines: string[]) => SHARED_DOCUMENTS_START + lines.join("\n") + SHARED_DOCUMENTS_END;
/**
 * Words that already hold a block. Only the last one may be taken as the message's own, and this
 * one has to stay in the text.
 */
const quoted = `Like this:\n\n${block("- /old.md")}`;

// Only the first dash of a line is cut off, so "b - c" stays whole. Without targets one empty line
// remains between the markers, which is no valid entry.
it.each([
  ["an empty message", block("- /a.md", "- b - c"), { text: "", targets: ["/a.md", "b - c"] }],
  ["a quoted earlier block", `${quoted}\n\n${block("- /new.md")}`, { text: quoted, targets: ["/new.md"] }],
  ["no target", block(), null],
  ["an empty line", block("- /a.md", "", "- /b.md"), null],
  ["a bare dash", block("- /a.md", "- "), null],
  ["a block amid the text", `${block("- /a.md")}\nThanks`, null],
  ["a block behind one line feed", `Look\n${block("- /a.md")}`, null],
])("reads the shared documents of %s", (_name, text, read) => {
  expect(parseSharedDocumentsBlock(text, SHARED_DOCUMENTS_START, SHARED_DOCUMENTS_END)).toEqual(read);
});

// Each attachment accounts for one entry of its name, so a second "photo.jpg" needs a second
// attachment. What is left must be an absolute path or a web address, in capitals or not. An
// attachment without a name matches no entry.
it.each([
  [["photo.jpg", "/data/a.md"], ["photo.jpg"], true],
  [["photo.jpg", String.raw`C:\a.md`, "HTTPS://mivo.example"], ["photo.jpg"], true],
  [["photo.jpg", "notes.md"], ["photo.jpg"], false],
  [["photo.jpg", "photo.jpg"], ["photo.jpg"], false],
  [["photo.jpg", "photo.jpg"], ["photo.jpg", "photo.jpg"], true],
  [["/data/a.md"], [undefined], false],
  [["/data/a.md"], [], false],
])(
  "tells whether the untagged list %o is the app's own beside the attachments %o: %s",
  (targets, names, own) => {
    const text = `Look\n\n${SHARED_DOCUMENTS_LINE}\n${targets.map((target) => `- ${target}`).join("\n")}`;
    const attachments = names.map((name) => ({ name }));
    expect(matchPlainSharedDocuments(text, attachments)).toEqual(own ? { text: "Look", targets } : null);
  },
);

it.each([
  ["", ["/a.md"]],
  ["Look", ["/a.md", "two\nlines", '"quoted"', "x</shared_documents>y", "photo.jpg"]],
  [quoted, ["/new.md"]],
])("reads back what it wrote for %j with %j", (text, targets) => {
  const message = appendSharedDocuments(text, targets);
  // One closing tag splits the message in two, the quoted block adds another. The tag inside a
  // target must not add a part, because it is written in escaped form.
  expect(message.split(SHARED_DOCUMENTS_END.trim())).toHaveLength(text === quoted ? 3 : 2);
  expect(parseMessageMarkers(message)).toEqual({ text, targets });
  expect(matchMessageMarkers(message, [], text)).toEqual({ text, targets });
  // The text in front of the block has to equal the person's words exactly.
  expect(matchMessageMarkers(message, [], `${text}!`)).toBeNull();
});

it("takes no block for its own that it would have written otherwise", () => {
  expect(appendSharedDocuments("Look", [])).toBe("Look");
  // The broken JSON yields no target. The other is readable, but a path that needs no quotes would
  // be written without them, so writing it again gives a different text.
  for (const line of ['- "broken', '- "/needless.md"']) expect(parseMessageMarkers(block(line))).toBeNull();
});
