/*
 * Turns the hash of an address into a typed route. The hash is split into decoded segments, the
 * first of which picks the screen, while the number of the others decides which form of it is
 * meant. Session, listing, version, engine and connector ids and the context of a change are
 * validated before they enter a route; coworker and project ids are passed on as they stand, even
 * when empty. The helpers answer null for what they refuse, and parseRoute turns that into
 * "unknown".
 */
import { ListingIdSchema, VersionIdSchema } from "@mivo/shared/marketplace/items";
import { type ChangeContext, ChangeContextSchema } from "@mivo/shared/records/limit-change";
import { type EngineId, EngineIdSchema } from "@mivo/shared/records/product-fields";
import { SessionIdSchema } from "@mivo/shared/runtime/protocol/ids";
import { parseJson } from "@mivo/shared/values/json";
import { z } from "zod";

/** The screens whose hash is "#/" and their name. */
const PLAIN_SCREENS = [
  "needs-you",
  "projects",
  "direct",
  "more",
  "all-projects",
  "coworkers",
  "activity",
  "engines",
  "health",
  "marketplace",
  "settings",
  "new-project",
] as const;

/**
 * "engines" is left out because its route may also carry an app and so has a member of its own in
 * Route.
 */
type PlainScreen = Exclude<(typeof PLAIN_SCREENS)[number], "engines">;

/** The screen that the hash of the page's address names, with its parameters. */
export type Route =
  | { [Name in PlainScreen]: { readonly name: Name } }[PlainScreen]
  | { readonly name: "engines"; readonly app?: EngineId }
  | { readonly name: "settings-report" | "settings-about" | "connector-browse" }
  | { readonly name: "copy-permission" | "copy-expansion" | "unknown" }
  | { readonly name: "change"; readonly coworkerId: string; readonly change: ChangeContext }
  | { readonly name: "marketplace-detail"; readonly listingId: string; readonly versionId: string | null }
  | { readonly name: "chat"; readonly sessionId: string; readonly at?: number }
  | { readonly name: "trained-task"; readonly coworkerId: string; readonly task: string }
  | { readonly name: "coworker"; readonly coworkerId: string; readonly tab: string }
  | { readonly name: "connector"; readonly id: string }
  | { readonly name: "personal-new"; readonly coworkerId: string }
  | { readonly name: "new"; readonly projectId: string; readonly coworkerId: string }
  | { readonly name: "project"; readonly projectId: string; readonly tab?: "limits" | "connectors" }
  | { readonly name: "welcome"; readonly step: string };

/** Never fails: a hash that names no screen is the route "unknown". */
export function parseRoute(hash: string): Route {
  const segments = routeSegments(hash);
  if (segments === null) return { name: "unknown" };
  if (segments.length === 0) return { name: "needs-you" };
  return routeOf(segments) ?? { name: "unknown" };
}

/** The decoded segments of a hash, or null when one cannot be decoded. */
function routeSegments(hash: string): readonly string[] | null {
  // Both marks are optional, so "", "#" and "#/" all leave an empty path. Only one slash is
  // dropped: "#//x" keeps an empty first segment, which matches no screen.
  const path = hash.replace(/^#?\/?/, "");
  if (path === "") return [];
  try {
    // Splitting has to come before decoding, so that an escaped slash stays inside its segment:
    // "coworker/c%2F1/notes" gives "coworker", "c/1" and "notes". One broken escape makes the
    // whole hash unreadable.
    return path.split("/").map(decodeURIComponent);
  } catch {
    return null;
  }
}

function routeOf([screen, ...parameters]: readonly string[]): Route | null {
  // A missing segment differs from an empty one, so the forms are told apart by their number of segments.
  const [first = "", second = "", third = ""] = parameters;
  const count = parameters.length;
  const plainScreen = PLAIN_SCREENS.find((name) => name === screen);
  // A screen name on its own is settled here, so the cases below can count on at least one
  // parameter.
  if (count === 0) return plainScreen === undefined ? null : { name: plainScreen };
  switch (screen) {
    case "change":
      return count === 2 ? changeRoute(first, second) : null;
    case "marketplace":
      // Null means that no version was named. After a trailing slash the version is "" instead,
      // which the id check refuses.
      return count <= 2 ? listingRoute(first, count === 2 ? second : null) : null;
    case "chat":
      if (!SessionIdSchema.safeParse(first).success) return null;
      if (count === 1) return { name: "chat", sessionId: first };
      return count === 3 && second === "at" ? chatAtRoute(first, third) : null;
    case "coworker":
      if (count === 2) return { name: "coworker", coworkerId: first, tab: second };
      // With two parameters "tasks" is an ordinary tab; a third one makes it a trained task,
      // unless it is empty or "teach".
      return count === 3 && second === "tasks" && third !== "" && third !== "teach"
        ? { name: "trained-task", coworkerId: first, task: third }
        : null;
    case "settings":
      return count <= 2 ? settingsRoute(first, count === 2 ? second : null) : null;
    case "personal":
      return count === 2 && second === "new" ? { name: "personal-new", coworkerId: first } : null;
    case "new":
      // The second segment must be there but may be empty: "new/p/" gives the coworker id "",
      // while "new/p" is refused.
      return count === 2 ? { name: "new", projectId: first, coworkerId: second } : null;
    case "project":
      if (count === 1) return { name: "project", projectId: first };
      return count === 2 && (second === "limits" || second === "connectors")
        ? { name: "project", projectId: first, tab: second }
        : null;
    case "welcome":
      // The step is not checked, so whoever reads this route has to cope with any text.
      return count === 1 ? { name: "welcome", step: first } : null;
    case "copy":
      return count === 1 && (first === "permission" || first === "expansion")
        ? { name: `copy-${first}` }
        : null;
    default:
      return null;
  }
}

function changeRoute(coworkerId: string, contextJson: string): Route | null {
  // The route takes the schema's output, not the raw JSON, so unknown fields are dropped:
  // {"chat":"a/b","extra":1} becomes {"chat":"a/b"}.
  const change = ChangeContextSchema.safeParse(parseJson(contextJson));
  return change.success ? { name: "change", coworkerId, change: change.data } : null;
}

function listingRoute(listingId: string, versionId: string | null): Route | null {
  const valid =
    ListingIdSchema.safeParse(listingId).success && VersionIdSchema.nullable().safeParse(versionId).success;
  return valid ? { name: "marketplace-detail", listingId, versionId } : null;
}

function chatAtRoute(sessionId: string, seq: string): Route | null {
  const at = Number(seq);
  // Number would also take "07", "1e3" or an empty text, so the pattern admits plain decimals from
  // 1 upwards only. The safe-integer check refuses what a double cannot hold exactly:
  // 9007199254740993 would silently become 9007199254740992.
  return /^[1-9]\d*$/.test(seq) && Number.isSafeInteger(at) ? { name: "chat", sessionId, at } : null;
}

function settingsRoute(section: string, item: string | null): Route | null {
  // "settings/engines" gives the same route as the plain "engines", whereas "connectors" needs an
  // item and is refused without one.
  if (item === null) {
    if (section === "engines") return { name: "engines" };
    return section === "report" || section === "about" ? { name: `settings-${section}` } : null;
  }
  if (section === "engines") {
    const app = EngineIdSchema.safeParse(item);
    return app.success ? { name: "engines", app: app.data } : null;
  }
  if (section !== "connectors") return null;
  // Has to come before the id check, which would refuse "browse" because it is no UUID.
  if (item === "browse") return { name: "connector-browse" };
  return z.uuid().safeParse(item).success ? { name: "connector", id: item } : null;
}
