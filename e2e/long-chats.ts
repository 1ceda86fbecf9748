import { join } from "node:path";
import type { Chat } from "@mivo/shared/records/chat";
import type { NormalisedEvent } from "@mivo/shared/runtime/protocol/events";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import Database from "better-sqlite3";
import { insertEvents, insertSession, type TestClient } from "../platform/runtime/src/daemon/testing";
import { STORE_FILE } from "../platform/runtime/src/store/store";

const ANSWERS = [
  "Three customers have not paid yet. I wrote each of them a short, friendly reminder and left it as a draft.",
  `I compared both offers:

| | Northwind | Lakeside |
|---|---|---|
| Price per month | 420 | 385 |
| Notice period | 3 months | 12 months |
| Support | by phone | by e-mail |

**Lakeside** is cheaper, but the long notice period costs you that advantage if you ever want to leave.`,
  `Here is what changed in the report:

1. The totals now come from \`invoices.csv\`, not from the old sheet.
2. Refunds are counted in the month in which they were paid.
3. The chart starts in January.

\`\`\`ts
export const total = (rows: readonly Row[]) => rows.reduce((sum, { amount }) => sum + amount, 0);
\`\`\`

Have a look at the second page; the rest is as it was.`,
  `## What I found

- The newsletter went out twice on Monday, because *two* schedules were active.
- I switched the older one off. See [the notes](https://example.com/notes) for how it came to that.
- Nobody unsubscribed.

> Next time, the schedule itself will say when it last ran.`,
];

/** How the answer to the last message of a chat ends. */
export const lastWords = (turns: number) => `That was answer ${turns}.`;

/** What a coworker does for one message: some steps, a changed file, an answer in markdown. */
function turn(number: number): readonly NormalisedEvent[] {
  const steps = Array.from({ length: 1 + (number % 4) }, (_, step): readonly NormalisedEvent[] => {
    const call_id = `${number}-${step}`;
    const input = JSON.stringify({ file_path: `/data/reports/${number}/part-${step}.md` });
    return [
      { type: "tool_call", payload: { call_id, tool: "Read", input } },
      {
        type: "tool_result",
        payload: { call_id, is_error: false, output: "A line of the file.\n".repeat(40) },
      },
    ];
  });
  const path = `/data/reports/${number}/summary.md`;
  const call_id = `${number}-write`;
  const written = JSON.stringify({ file_path: path, content: "The summary.\n".repeat(20) });
  return [
    {
      type: "user_message",
      payload: {
        text: `Request ${number}: look at the reports again, please.`,
        attachments: null,
        source: "send",
      },
    },
    ...steps.flat(),
    { type: "tool_call", payload: { call_id, tool: "Write", input: written } },
    { type: "tool_result", payload: { call_id, is_error: false, output: "ok" } },
    { type: "file_change", payload: { path, change: "modified" } },
    { type: "text", payload: { text: `${ANSWERS[number % ANSWERS.length]}\n\n${lastWords(number)}` } },
    { type: "done", payload: { summary: null } },
  ];
}

/** Adds turns to a session, or to a new one, and gives its id. */
export function addTurns(runtimeFolder: string, turns: number, session?: string): string {
  const database = new Database(join(runtimeFolder, STORE_FILE));
  const id = session ?? insertSession(database, `ses_${newUuidV7()}`);
  insertEvents(database, id, Array.from({ length: turns }, (_, index) => turn(index + 1)).flat());
  database.close();
  return id;
}

/** Lets a session have begun a turn in which so many files were read, and gives its last words so far. */
export function addLongTurn(runtimeFolder: string, session: string, files: number): string {
  const words = `I have read ${files} files by now.`;
  const calls = Array.from({ length: files }, (_, file): readonly NormalisedEvent[] => {
    const call_id = `${files}-${file}`;
    const input = JSON.stringify({ file_path: `/data/reports/${file}.md` });
    return [
      { type: "tool_call", payload: { call_id, tool: "Read", input } },
      { type: "tool_result", payload: { call_id, is_error: false, output: "A line of the file." } },
      ...(file % 10 === 0 ? [{ type: "text" as const, payload: { text: `On to file ${file}.` } }] : []),
    ];
  });
  const database = new Database(join(runtimeFolder, STORE_FILE));
  insertEvents(database, session, [...calls.flat(), { type: "text", payload: { text: words } }]);
  database.close();
  return words;
}

/** Puts a chat of so many turns beside one that exists, and gives its id. */
export async function addLongChat(
  { call }: TestClient,
  runtimeFolder: string,
  like: Chat,
  turns: number,
): Promise<string> {
  const id = addTurns(runtimeFolder, turns);
  const value = { ...like, active_session_id: id, session_ids: [id], title: `${turns} turns` };
  await call("records_put", { collection: "chats", id, value });
  return id;
}
