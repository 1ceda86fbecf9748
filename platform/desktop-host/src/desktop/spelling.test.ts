import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { createSpeller } from "./spelling";

/** What Hunspell answers, by its dictionary and the word. */
const ANSWERS = {
  "nb_NO ^raport": "& raport 3 1: rapport, ra port, apport",
  "en_US ^raport": "& raport 2 1: aport, rapport",
  "nb_NO ^don't": "*\n& t 2 5: te, et",
  "en_US ^don't": "*",
  "nb_NO ^dosen't": "*\n& t 2 7: te, et",
  "en_US ^dosen't": "& dosen't 2 1: doesn't, don't",
  "nb_NO ^onsdg": "& onsdg 1 1: onsdag",
  "en_US ^onsdg": "# onsdg 1",
};

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "speller-"));
  const cases = Object.entries(ANSWERS).map(([asked, answer]) => `"${asked}") echo "${answer}";;`);
  const lines = [
    "#!/bin/sh",
    '[ "$5" = pt_BR ] && exit 1',
    'echo "@(#) Speller"',
    `while read -r word; do case "$5 $word" in ${cases.join(" ")} esac; echo; done`,
  ];
  await writeFile(join(folder, "hunspell"), lines.join("\n"), { mode: 0o755 });
});
afterAll(() => rm(folder, { recursive: true, force: true }));

it("corrects words as a whole, in any of the person's languages", async () => {
  const correct = createSpeller({ ...process.env, PATH: `${folder}:${process.env.PATH}` });
  const words = ["raport", "don't", "dosen't", "onsdg"];
  const ask = () => Promise.all(words.map((word) => correct(word, ["nb-NO", "nb", "pt-BR", "en-US"])));
  // Nobody waits long for the dictionaries: on a busy computer the first menu comes without them.
  await expect
    .poll(ask)
    .toEqual([["rapport", "aport", "ra port", "apport"], [], ["doesn't", "don't"], ["onsdag"]]);
});
