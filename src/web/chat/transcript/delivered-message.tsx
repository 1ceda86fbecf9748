import { type ReactNode, useContext, useState } from "react";
import { useOutlasts } from "../../hooks/outlasts";
import type { I18n } from "../../i18n/use-i18n";
import { Button } from "../../ui/button";
import { Icon } from "../../ui/icon";
import type { IconName } from "../../ui/icons";
import { heldReasonText } from "../delivery/steering";
import { FocusedMessage, MessageFocusContext } from "../markdown/search-marks";
import { MessageBubble } from "./bubbles";
import type { MessageDelivery, QueuedMessage, TurnUserMessage } from "./model/model";

type Text = I18n["text"];

interface DeliveredMessageProps {
  readonly message: TurnUserMessage | QueuedMessage;
  readonly running: boolean;
  readonly agent: string;
  readonly text: Text;
  readonly formatTime: (date: Date) => string;
  readonly locked: boolean;
  /** Says how a message stands that the Runtime does not know yet. */
  readonly queued?: string | undefined;
  /** Takes a message back that still waits. */
  readonly onCancel?: ((key: string, sessionId?: string) => Promise<unknown>) | undefined;
  readonly editAction?: ReactNode;
}

/** What the person wrote, and how far it has come. */
export function DeliveredMessage(props: DeliveredMessageProps) {
  const focus = useContext(MessageFocusContext);
  const message = <MessageWithDelivery {...props} />;
  if (!focus || !("seq" in props.message) || props.message.seq !== focus.seq) return message;
  return (
    <FocusedMessage focus={focus} person>
      {message}
    </FocusedMessage>
  );
}

function MessageWithDelivery(props: DeliveredMessageProps) {
  const { message, running, agent, text, formatTime, locked, queued, onCancel, editAction } = props;
  const { delivery } = message;
  const words = message.personText ?? message.text;
  if (!delivery)
    return (
      <MessageBubble
        author="user"
        text={words}
        queued={queued === undefined ? undefined : { note: queued, actions: null }}
        note={editAction}
      />
    );
  const shown = words || text("chat.steering.pendingMessage");
  if (delivery.state === "held")
    return (
      <MessageBubble
        author="user"
        text={shown}
        queued={{
          note: heldReasonText(delivery.reason, text, agent),
          actions: !locked && onCancel && (
            <CancelButton delivery={delivery} text={text} onCancel={onCancel} />
          ),
        }}
        note={editAction}
      />
    );
  return (
    <MessageBubble
      author="user"
      text={shown}
      note={
        <>
          <DeliveryNote
            delivery={delivery}
            running={running}
            agent={agent}
            text={text}
            formatTime={formatTime}
          />
          {editAction}
        </>
      }
    />
  );
}

interface CancelButtonProps {
  readonly delivery: MessageDelivery;
  readonly text: Text;
  readonly onCancel: NonNullable<DeliveredMessageProps["onCancel"]>;
}

function CancelButton({ delivery: { key, sessionId }, text, onCancel }: CancelButtonProps) {
  const [cancelling, setCancelling] = useState(false);
  const label = text("chat.steering.cancel");
  return (
    <Button
      variant="ghost"
      size="sm"
      track="chat.steering.cancel"
      title={label}
      disabled={cancelling}
      onClick={() => {
        setCancelling(true);
        void onCancel(key, sessionId).finally(() => setCancelling(false));
      }}
    >
      <Icon name="x" size={14} />
      {label}
    </Button>
  );
}

const STATE_ICONS: Readonly<
  Record<"sent" | "read" | "uncertain", { readonly icon: IconName; readonly colour: string } | null>
> = {
  read: { icon: "check", colour: "text-success" },
  sent: { icon: "arrow-up", colour: "" },
  uncertain: null,
};

type DeliveryNoteProps = Pick<DeliveredMessageProps, "running" | "agent" | "text" | "formatTime"> & {
  readonly delivery: MessageDelivery;
};

const IDLE_SHOWN_AFTER_MS = 500;

function DeliveryNote({ delivery: { state, at }, running, agent, text, formatTime }: DeliveryNoteProps) {
  // Between two messages the coworker is at rest for a moment.
  const isIdle = useOutlasts(!running, IDLE_SHOWN_AFTER_MS);
  // Nothing is told of a message that simply began the coworker's work.
  if (state === "held" || (state === "sent" && at === undefined)) return null;
  const look = STATE_ICONS[state];
  const words =
    state === "sent" && isIdle ? text("chat.steering.sentIdle") : text(`chat.steering.${state}`, { agent });
  return (
    <p role="status" className="flex items-center gap-space-4 text-caption text-secondary">
      {look && <Icon name={look.icon} size={12} className={look.colour} />}
      {state === "read" && at !== undefined ? `${words} · ${formatTime(new Date(at))}` : words}
    </p>
  );
}
