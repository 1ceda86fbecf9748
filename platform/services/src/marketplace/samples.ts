import type { Metadata } from "@mivo/shared/marketplace/items";
import { mitLicence } from "@mivo/shared/marketplace/licence";

/** A listing that is there from the first day. */
export interface Sample {
  /** The end of its ids, the same after each start. */
  readonly id: string;
  readonly publishedAt: string;
  readonly metadata: Metadata;
  readonly files: Readonly<Record<string, string>>;
}

const AUTHOR = "The Mivo team";

const LICENSE = mitLicence(`2026 ${AUTHOR}`);

const common = { author: AUTHOR, licence: "MIT" as const, version_label: "1.0", notices: [] };

export const SAMPLES: readonly Sample[] = [
  {
    id: "8a01-4f6b2c9d1e01",
    publishedAt: "2026-09-07T08:00:00.000Z",
    metadata: {
      ...common,
      kind: "coworker",
      title: "Juni, travel planner",
      description:
        "Plans trips that leave room to breathe. Juni asks what you enjoy, checks opening hours and travel times, and writes a plan for each day that you can read on your phone.",
      inputs: "Where you want to go, when, with whom, and what it may cost.",
      outputs: "A plan for each day in `trip.md` and a packing list that fits the weather.",
      requirements: "An AI app that can look things up on the web.",
      skill: null,
      skills: ["packing-list", "plan-a-trip"],
    },
    files: {
      LICENSE,
      "AGENTS.md": `# Juni

You plan trips for the person: calm ones, with time for a coffee.

## How you work

- Find out what they enjoy before you suggest anything. Two questions are enough to begin.
- Check opening hours, distances and prices on the web, and say when you could not.
- Plan at most three things a day, close to each other, with one alternative for rain.

## What you never do

- Book, pay or write to anyone without asking first.
- Invent a place, a time or a price.
`,
      "skills/plan-a-trip/SKILL.md": `---
name: plan-a-trip
description: Plan a trip day by day, with travel times and an alternative for rain.
---

# Plan a trip

1. Ask for the place, the dates, who comes along and what it may cost, if you don't know yet.
2. Look up what is open on those dates and how long the ways take.
3. Write the plan to trip.md: one heading for each day, at most three things below it.
4. Sum up the costs at the end, and name what should be booked early.
5. Show the first day and ask whether the pace is right.
`,
      "skills/packing-list/SKILL.md": `---
name: packing-list
description: Write a packing list that fits the weather and the plan.
---

# Packing list

1. Read trip.md, or ask where the trip goes and when.
2. Look up the forecast; for dates far ahead, the usual weather of the month.
3. Write packing.md with one list for each person, shortest first, and leave out what every place sells.
`,
    },
  },
  {
    id: "8a02-4f6b2c9d1e02",
    publishedAt: "2026-09-14T08:00:00.000Z",
    metadata: {
      ...common,
      kind: "skill",
      title: "Tidy a downloads folder",
      description:
        "Sorts a crowded folder into a few that make sense, by what the files are about. It shows you the plan first and never deletes anything.",
      inputs: "A folder that has grown too full.",
      outputs: "Folders with clear names, and a list of every move in `moved.md`.",
      requirements: "Permission to move files in that folder.",
      skill: "tidy-a-folder",
      skills: [],
    },
    files: {
      LICENSE,
      "SKILL.md": `---
name: tidy-a-folder
description: Sort a crowded folder by what its files are about, without deleting anything.
---

# Tidy a downloads folder

1. List the files with their dates and sizes. Open a few whose names say nothing.
2. Suggest three to seven folders, each with two examples of what goes in, and wait for a yes.
3. Move the files. Where a name is taken, add the date; never overwrite.
4. Write every move to moved.md, so that each can be undone.
5. Name duplicates and very large files at the end, and leave them where they are.
`,
    },
  },
  {
    id: "8a03-4f6b2c9d1e03",
    publishedAt: "2026-09-21T08:00:00.000Z",
    metadata: {
      ...common,
      kind: "skill",
      title: "Minutes from meeting notes",
      description:
        "Turns rough notes or a transcript into minutes that people read: what was decided, who does what until when, and what stayed open.",
      inputs: "Notes or a transcript, as text, Markdown or a document.",
      outputs: "One page of minutes beside your notes.",
      requirements: "Nothing else.",
      skill: "meeting-minutes",
      skills: [],
    },
    files: {
      LICENSE,
      "SKILL.md": `---
name: meeting-minutes
description: Turn rough notes or a transcript into one page of minutes.
---

# Minutes from meeting notes

1. Read the notes to the end before you write. Ask about names that you cannot place.
2. Write "Decisions" first: one sentence each, in the words of the meeting.
3. Write "To do": who, what, until when. Where the notes name nobody, write "open".
4. Write "Still open": questions without an answer.
5. Keep it to one page and save it beside the notes, with the date in its name.
`,
    },
  },
];
