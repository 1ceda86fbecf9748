import type { HardLimit } from "./hard-limit";

interface Limit {
  readonly id: string;
  readonly value: Pick<HardLimit, "text" | "mode">;
}

/** Limits in the one order in which coworkers are told of them: another text would mean other limits. */
export const inTellingOrder = <L extends { readonly id: string }>(limits: readonly L[]): readonly L[] =>
  limits.toSorted((one, other) => (one.id < other.id ? -1 : 1));

const list = (heading: string, limits: readonly Limit[]): string =>
  limits.length === 0 ? "" : [heading, ...limits.map(({ value }) => `- ${value.text}`)].join("\n");

const PROJECT_LIMITS_RULE =
  "Project limits are managed by the person in the project's Limits section. Direct requests to add or change them there. Never write project limits to coworker files.";

const PROPOSING_RULE =
  "Propose limit changes with propose_limit_changes for the person’s inline confirmation. Limits stay enforced until they save. Never edit files for limits.";

/**
 * What a coworker is told; "" where it has no limits outside projects. `standards`: what files say of those that are
 * in words only. `isProposing`: the person talks with it about a change.
 */
export function limitsAsTold(
  limits: readonly Limit[],
  standards: readonly string[],
  projectId: string | null,
  isProposing = false,
): string {
  const asksFirst = ({ value }: Limit) => value.mode === "ask_first";
  return [
    ...standards,
    list(
      "Limits: never do any of the following.",
      limits.filter((limit) => !asksFirst(limit)),
    ),
    list(
      "Ask first: before you do any of the following, say plainly what you are about to do and wait for the person's OK. The tool may also ask them. Do not treat these as forbidden.",
      limits.filter(asksFirst),
    ),
    projectId === null ? "" : isProposing ? PROPOSING_RULE : PROJECT_LIMITS_RULE,
  ]
    .filter((text) => text !== "")
    .join("\n\n");
}

/** The limits alone in what a coworker was told, without who may change them in a project. */
export const limitsIn = (told: string): string =>
  told.replace(PROJECT_LIMITS_RULE, "").replace(PROPOSING_RULE, "").trim();

const NO_LIMITS = "No limits apply.";

/** The same for a chat that is told of its limits anew: it hears also that there are none. */
export function limitsTextOrNone(text: string): string {
  if (text === "") return NO_LIMITS;
  return text === PROJECT_LIMITS_RULE || text === PROPOSING_RULE ? `${NO_LIMITS}\n\n${text}` : text;
}
