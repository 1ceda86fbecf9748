import "../i18n/testing";
import type { Coworker } from "@mivo/shared/records/coworker";
import { afterEach, expect, it } from "vitest";
import { resetAppData } from "../stores/lifecycle";
import { putCachedRecord } from "../stores/records";
import { folderLabel } from "./folder-label";

afterEach(() => resetAppData());

it.each([
  ["/home/mia/Garden/", "Garden"],
  ["C:\\Users\\Mia\\Garden\\", "Garden"],
  ["/data/scratch/ses_01a2cf63-1d34-7763-a0f1-359ac33e22af/", "Chat folder"],
  ["/data/coworkers/ada", "Ada’s folder"],
  ["/home/mia/coworkers/lists", "lists"],
  ["/", "/"],
])("names the folder %s on screen", (path, label) => {
  putCachedRecord({ table: "coworkers", id: "ada", value: { name: "Ada" } as Coworker });
  expect(folderLabel(path)).toBe(label);
});
