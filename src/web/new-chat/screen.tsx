import type { Row } from "../chat/delivery/start/planner";
import type { ScreenFrame } from "../chat/screen/layout";
import { useStoreSelector } from "../hooks/use-store";
import { coworkersStore } from "../stores/records";
import { useNewChatEngine } from "./engine-choice";
import { usePersonalChatStart } from "./start";
import { NewChatView, UnavailableChat } from "./view";

/** Where a person writes the first message to a coworker. */
export function NewChatScreen({ coworkerId, ...frame }: ScreenFrame & { readonly coworkerId: string }) {
  const coworker = useStoreSelector(
    coworkersStore,
    (coworkers) => coworkers.find(({ id }) => id === coworkerId) ?? null,
  );
  return coworker ? (
    <PersonalNewChatBody key={coworkerId} coworker={coworker} {...frame} />
  ) : (
    <UnavailableChat />
  );
}

function PersonalNewChatBody({ coworker, ...frame }: ScreenFrame & { readonly coworker: Row<"coworkers"> }) {
  const chat = usePersonalChatStart(coworker.id);
  const choice = useNewChatEngine(coworker.value, chat.shownId);
  return <NewChatView {...frame} coworker={coworker} choice={choice} chat={chat} />;
}
