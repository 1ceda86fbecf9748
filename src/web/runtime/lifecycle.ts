import {
  type LifecycleReply,
  type LifecycleRequest,
  lifecycleTools,
} from "@mivo/shared/runtime/protocol/tools/lifecycle";
import { currentRuntime } from "../stores/current-runtime";
import { getChats } from "../stores/records";
import { withHelpers } from "../stores/session-parents";
import { forgetSessionsEverywhere } from "../stores/sessions";
import { dismissToastsByKey, showErrorToast } from "../ui/toasts";

type Target = LifecycleRequest["target"];
type Action = LifecycleRequest["action"];

/** The sessions whose words go with a chat, or with all chats of a project. */
const sessionsWithin = (target: Target, id: string): readonly string[] =>
  withHelpers(
    getChats()
      .filter(
        (chat) =>
          (target === "chat" && chat.id === id) || (target === "project" && chat.value.project_id === id),
      )
      .flatMap((chat) => chat.value.session_ids),
  );

const toastKey = (id: string) => `manage:${id}`;

/** Archives, brings back or removes a chat, a project, a task or a coworker. What failed can be tried again. */
export async function appLifecycle(
  target: Target,
  action: Action,
  id: string,
  confirmed = false,
): Promise<LifecycleReply> {
  const client = currentRuntime();
  if (!client) return { state: "partial" };
  const request = { target, action, id, confirmed };
  const going = action === "remove" ? sessionsWithin(target, id) : [];
  const result = await client.call(lifecycleTools.app_lifecycle, request);
  if (!result.ok) return { state: "partial" };
  if (result.data.state === "done") {
    forgetSessionsEverywhere(going);
    dismissToastsByKey(toastKey(id));
  }
  return result.data;
}

/** Tells of what came only part of the way, until it has worked. */
export const tellPartial = (id: string, retry: () => void): number =>
  showErrorToast(
    { key: "manage.failed.title" },
    { key: toastKey(id), detail: { key: "manage.failed.body" }, retry },
  );

/** The same, after the person has agreed that work stops for it; whether it is done. */
export const confirmLifecycle = async (target: Target, action: Action, id: string): Promise<boolean> =>
  (await appLifecycle(target, action, id, true)).state === "done";
