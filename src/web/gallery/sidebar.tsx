/*
 * Shows the sidebar's lists of projects and coworkers with fixed rows, once at 264 pixels wide and
 * once at 200. The samples are built by laying a few differences over a row at rest, and the
 * projects and coworkers share those rows.
 */
import type { SidebarRow } from "../shell/sidebar/destinations";
import { CoworkerList, ProjectList } from "../shell/sidebar/groups";
import { Section, Specimens } from "./specimens";

const WORKING = { key: "status.working", tone: "working", resume: null } as const;
const STALLED = { key: "status.notResponding", tone: "stalled", resume: null } as const;
const STOPPED = { key: "status.stopped", tone: "stopped", resume: "stopped" } as const;

/**
 * Leaves out id and title, so that row has to supply them.
 */
const REST: Omit<SidebarRow, "id" | "title"> = {
  chatId: "chat",
  origin: null,
  isHelper: false,
  isUnread: false,
  count: 0,
  status: null,
  isRunning: false,
  schedule: null,
  ranAt: null,
  agent: "Pimbo",
  helpers: [],
  historySessions: "",
  others: [],
};
/**
 * The title doubles as the id, so two rows in one list need different titles. The state is spread
 * last and wins over everything before it.
 */
const row = (title: string, state: Partial<SidebarRow> = {}): SidebarRow => ({
  ...REST,
  id: title,
  title,
  ...state,
});

/**
 * Has no id of its own; each use adds one, and the helpers of a row need different ones.
 */
const helper = { kind: "session", task: "Compare the offers", waiting: false, sessionId: "helper" } as const;

/**
 * The first row's chat is "open", the chat that ProjectList below is told is current. The order
 * matters too, as Pimbo gets the first four rows.
 */
const ROWS = [
  row("Read and at rest", { chatId: "open" }),
  row("Has something new", { isUnread: true }),
  row("At work since this morning", { status: WORKING }),
  row("Did not answer", { status: STALLED }),
  row("Stopped", { status: STOPPED, isUnread: true }),
  row("Wants to run a command", { count: 2 }),
  row("Every Monday at nine in the morning", {
    schedule: "Mondays at 9:00",
    ranAt: Date.UTC(2027, 0, 4, 9),
  }),
  row("Has others help", {
    status: WORKING,
    helpers: [
      { ...helper, id: "1" },
      { ...helper, id: "2", kind: "learning", task: null },
      { ...helper, id: "3", task: null, waiting: true },
    ],
  }),
  row("A teammate asks", { count: 1, others: [row("@Leo what does it cost?", { count: 1 })] }),
  row("Without a chat yet", { chatId: null }),
];

/**
 * Both totals come from the rows, so they can't drift from them. For ROWS, needsYou is 2 + 1 = 3
 * and unreadThreads is 2. The row nested in others is not added up; the row that holds it carries
 * its own count. Without rows both are 0.
 */
const project = (name: string, rows: readonly SidebarRow[], canStartThread = true) => ({
  id: name,
  name,
  rows,
  canStartThread,
  needsYou: rows.reduce((sum, { count }) => sum + count, 0),
  unreadThreads: rows.filter(({ isUnread }) => isUnread).length,
});
const PROJECTS = [
  project("Website", ROWS),
  project("Move to the new office on the other side of town", []),
  project("Nobody works here", [], false),
];
const COWORKERS = [
  { id: "pimbo", name: "Pimbo", rows: ROWS.slice(0, 4) },
  { id: "leo", name: "Leo", rows: [] },
];

export const SidebarSpecimens = () => (
  <Section title="Sidebar">
    <Specimens name="Lists">
      {[264, 200].map((width) => (
        <div key={width} style={{ width }} className="mivo-sidebar-lists self-start bg-sidebar p-space-10">
          <ProjectList projects={PROJECTS} currentChat="open" currentPage={null} />
          <CoworkerList coworkers={COWORKERS} currentChat={null} currentPage="leo" />
        </div>
      ))}
    </Specimens>
  </Section>
);
