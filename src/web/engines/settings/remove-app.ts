/*
 * Asks for an app's removal until an answer reports an end, then updates the harness store, tells
 * the person and goes to the settings. The record from beginEngineRemoval supplies the operation
 * id, and sending the same id again lets a later try take up the removal. Cursor differs: it gets
 * no id, no polling and no record that outlasts the run.
 */
import type { HarnessMembershipResult } from "@mivo/shared/engines/account";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { pause } from "@mivo/shared/values/pause";
import { SETTINGS_HASH } from "../../router/hashes";
import { navigate } from "../../router/router";
import { findHarness, getHarnesses, setHarnesses } from "../../stores/harnesses";
import { pushToast, showErrorToast } from "../../ui/toasts";
import { callHarnessMembership } from "../apps/account";
import { withHarness } from "../apps/harness-requests";
import { AI_APP_CATALOG } from "../apps/names";
import { beginEngineRemoval, endEngineRemoval } from "../apps/removals";
import type { EngineAccount } from "./engine-account";

const REMOVAL_POLL_MS = 1000;

/** Takes an app out of the person's account, and leaves its page. `again` is what a failure offers. */
export async function removeEngineApp(
  account: EngineAccount,
  signal: AbortSignal,
  again: () => void,
): Promise<void> {
  const { engine, scope, isCurrent } = account;
  // Cursor keeps its own sign-in, so there is nothing that a second try would have to take up.
  const isCursor = engine === "cursor";
  const removal = beginEngineRemoval(scope, engine, signal, !isCursor);
  try {
    while (isCurrent() && !signal.aborted) {
      const answer = await callHarnessMembership(
        account,
        engine,
        "remove",
        isCursor ? undefined : removal.id,
      );
      const status = answer.ok ? answer.data.status : null;
      // Stands before the check below, so that a finished removal leaves no record even when the
      // person has left the page meanwhile.
      if (!isCursor && status === "removed") endEngineRemoval(scope, engine, removal.id);
      // Checked again because the call took time; somebody who has moved on would otherwise get a
      // toast and be sent to the settings.
      if (!isCurrent() || signal.aborted) break;
      if (answer.ok && status === "removed") {
        showRemoved(engine, answer.data.login);
        break;
      }
      // A failed call has the status null and ends the loop here as well. Only removing, for an
      // app other than Cursor, leads to another poll.
      if (status !== "removing" || isCursor) {
        toastUnfinished(engine, again);
        break;
      }
      await pause(REMOVAL_POLL_MS, signal);
    }
  } finally {
    // Marks the record as idle but leaves it in place, so that another try finds its id; only
    // Cursor's is ended here.
    removal.running = false;
    if (isCursor) endEngineRemoval(scope, engine);
  }
}

const toastUnfinished = (engine: EngineId, again: () => void) =>
  pushToast({
    tone: "error",
    title: { key: "engines.action.failedTitle", values: { engine: AI_APP_CATALOG[engine].name } },
    report: true,
    action: { label: "engines.action.checkAgain", onClick: again },
  });

type RemovedLogin = HarnessMembershipResult["login"];

function showRemoved(engine: EngineId, login: RemovedLogin) {
  const harness = findHarness(engine);
  // A deleted login sets logged_in to false. A kept one, or an answer that says nothing about the
  // login, leaves the field as it was.
  const isSignedOut = engine !== "cursor" && login !== undefined && login.status !== "login_kept";
  if (harness)
    setHarnesses(
      withHarness(getHarnesses(), {
        ...harness,
        added: false,
        routing_reason: "not_selected",
        ...(isSignedOut && { logged_in: false }),
      }),
    );
  toastRemoved(engine, login);
  navigate(SETTINGS_HASH);
}

/** Only a sign-in that may be left is worth a word. */
function toastRemoved(engine: EngineId, login: RemovedLogin) {
  const values = { app: AI_APP_CATALOG[engine].name };
  if (engine === "cursor")
    pushToast({
      tone: "info",
      title: { key: "engines.details.removedCursor" },
      detail: { key: "engines.details.removeCursorBody" },
    });
  else if (login?.status !== "login_kept") return;
  else if (login.reason === "unqualified_store" || login.reason === "used_by_others")
    pushToast({
      tone: "info",
      title: { key: "engines.details.removeLoginKeptTitle", values },
      detail:
        login.reason === "used_by_others"
          ? { key: "engines.details.removeSharedBody" }
          : { key: "engines.details.removeUnqualifiedBody", values },
    });
  else showErrorToast({ key: "engines.details.profileFailedTitle", values });
}
