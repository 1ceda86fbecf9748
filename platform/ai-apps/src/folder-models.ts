import { appendFileSync, existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { AppModel } from "./apps";

// A folder may have settings of its own for an AI app, by which it offers further models there.

const fileIn = (folder: string) => join(folder, ".ai-app-models");

export const folderModels = (folder: string): readonly AppModel[] =>
  existsSync(fileIn(folder))
    ? readFileSync(fileIn(folder), "utf8")
        .split("\n")
        .flatMap((name) => (name === "" ? [] : { value: name.toLowerCase().replaceAll(" ", "-"), name }))
    : [];

export const addFolderModel = (folder: string, name: string): void =>
  appendFileSync(fileIn(folder), `${name}\n`);
