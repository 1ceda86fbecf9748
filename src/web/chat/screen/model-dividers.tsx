import type { Chat } from "@mivo/shared/records/chat";
import { useMemo } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { useSessionModels } from "../../stores/models";
import { findSession } from "../../stores/sessions";
import type { ChatViewSource } from "../open/view-source";
import type { TranscriptTurn } from "../transcript/model/model";
import { modelChangeTurn } from "../transcript/model/turn-places";

interface ChangedModel {
  readonly sessionId: string;
  /** The AI app that has it. */
  readonly harness: string;
  readonly model: string;
}

/** By the index of a turn: the models that the chat changed to before it. */
export type ModelChanges = ReadonlyMap<number, readonly ChangedModel[]>;

const NO_CHANGES: ModelChanges = new Map();

export function useModelChanges(
  chat: Pick<Chat, "history_events"> | null,
  { events, segments, harness }: Pick<ChatViewSource, "events" | "segments" | "harness">,
  turns: readonly TranscriptTurn[],
): ModelChanges {
  const markers = chat?.history_events;
  return useMemo(() => {
    const changes = markers?.filter((event) => event.kind === "model_changed") ?? [];
    if (changes.length === 0) return NO_CHANGES;
    const byTurn = new Map<number, ChangedModel[]>();
    for (const change of changes) {
      const turn = modelChangeTurn(change, { events, segments }, turns);
      const changed = {
        sessionId: change.session_id,
        harness: findSession(change.session_id)?.harness ?? harness,
        model: change.model,
      };
      byTurn.set(turn, [...(byTurn.get(turn) ?? []), changed]);
    }
    return byTurn;
  }, [markers, events, segments, harness, turns]);
}

/** Says between two turns that another model answers from there on. */
export function ModelChangedNotice({
  models = [],
}: {
  readonly models?: readonly ChangedModel[] | undefined;
}) {
  // biome-ignore lint/suspicious/noArrayIndexKey: they are only added to.
  return models.map((changed, index) => <ChangedModelLine key={index} {...changed} />);
}

function ChangedModelLine({ sessionId, harness, model }: ChangedModel) {
  const { text } = useI18n();
  const name = useSessionModels(harness, sessionId)?.models.find(({ id }) => id === model)?.name;
  return (
    <p className="flex items-center gap-space-12 text-caption text-secondary before:flex-1 before:border-subtle before:border-t after:flex-1 after:border-subtle after:border-t">
      {text("chat.switch.modelChanged", { model: name || model })}
    </p>
  );
}
