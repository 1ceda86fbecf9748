import type { Row } from "../chat/delivery/start/planner";
import type { RefusedStart } from "../chat/delivery/start/refused";
import { ImageRecoveryNotice, isImageRefusal } from "../chat/screen/model-images";
import { RefusedNote } from "../chat/screen/refused-note";
import { UserBubble } from "../chat/transcript/user-bubble";
import { isLoginRequiredCode } from "../engines/apps/login-detection";
import { aiAppName } from "../engines/apps/names";
import { useEngineEligibility } from "../engines/eligibility";
import { useI18n } from "../i18n/use-i18n";
import { useRuntimeClient } from "../stores/current-runtime";
import { currentDraft, setDraftDestination, useDraftDestination } from "../stores/drafts";
import type { Message } from "../stores/message";
import { useCoworkers, useSettings } from "../stores/records";
import { withoutPictures } from "../stores/sent-drafts";
import { DropdownMenu } from "../ui/menu";
import { useReadOnly } from "../ui/read-only";
import { chatEngine } from "./engine-choice";
import { isAppRefusal, refusedMessageReason } from "./failure-copy";
import type { NewChatStarting } from "./start";

interface RefusedMessagesProps {
  readonly refused: readonly RefusedStart[];
  readonly start: NewChatStarting["start"];
  readonly project: Row<"projects"> | undefined;
  /** The person goes on with its words in the message box. */
  readonly onEdit: (message: Message) => void;
}

/** The messages that could not start their chats, each with what can be done with it. */
export const RefusedMessages = ({ refused, ...place }: RefusedMessagesProps) => (
  <>
    {refused.map((one) => (
      <RefusedMessage key={one.message.key} {...one} {...place} />
    ))}
  </>
);

type RefusedMessageProps = RefusedStart & Omit<RefusedMessagesProps, "refused">;

function RefusedMessage({ message, failure, start, project, onEdit }: RefusedMessageProps) {
  const i18n = useI18n();
  const { text } = i18n;
  const isReadOnly = useReadOnly();
  const isConnected = useRuntimeClient() !== null;
  const { text: sentText, personText = sentText, draftId = "" } = message;
  const destination = useDraftDestination(draftId);
  const draft = currentDraft(draftId);
  const coworker = useCoworkers().find(({ id }) => id === destination?.coworker_id)?.value;
  const { default_mode: mode } = useSettings();
  const { engine, model } = chatEngine(coworker ?? NOBODY, destination, mode);
  const engines = useEngineEligibility(engine, true);
  const agent = coworker?.name ?? text("chat.team.unknownSender");
  const sendAgain = () => void start.sendAgain(message);
  const sendWith = (nextEngine: string, nextModel: string) => {
    setDraftDestination(draftId, { app: { engine: nextEngine, model: nextModel } });
    sendAgain();
  };
  const edit = isReadOnly ? undefined : () => onEdit(message);
  const refusal = failure.kind === "runtime" ? failure.error : null;
  const isMended =
    refusal?.code === "runtime_unreachable"
      ? isConnected
      : isLoginRequiredCode(refusal?.code) && engines.reason === null;
  return (
    <>
      <UserBubble text={personText} files={draft.attachments} />
      {isImageRefusal(refusal) ? (
        <ImageRecoveryNotice
          harness={String(refusal?.details?.harness ?? engine)}
          model={model || null}
          sent={{
            message,
            onSendAgain: sendAgain,
            onWithoutPictures: () => void start.sendAnew(message, withoutPictures),
            onEdit: edit,
          }}
          onChoose={sendWith}
        />
      ) : (
        <RefusedNote
          agent={agent}
          reason={
            isMended
              ? null
              : refusedMessageReason(i18n, failure, {
                  agent,
                  engine: engine || null,
                  onRetry: sendAgain,
                  onNewFolder: () => void start.sendAnew(message),
                  isConnected,
                  project,
                })
          }
          onSendAgain={isReadOnly ? undefined : sendAgain}
          onEdit={edit}
        >
          {isAppRefusal(failure) && !isReadOnly && engines.alternatives.length > 0 && (
            <DropdownMenu
              variant="quiet"
              track="composer.imageRecovery.continue"
              label={text("composer.imageRecovery.continue")}
              items={engines.alternatives.map((id) => ({
                id,
                label: aiAppName(id),
                track: "composer.imageRecovery.continue",
                onSelect: () => sendWith(id, ""),
              }))}
            />
          )}
        </RefusedNote>
      )}
    </>
  );
}

const NOBODY = { engine: null, model: null };
