import { useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { useOpenChat } from "../open/open-chat";
import { PermissionHeadline } from "../transcript/permission/headline";

/** Tells a person who cannot see the screen what their coworker waits for, and that they have answered. */
export function ChatAnnouncements() {
  const { chatId } = useOpenChat();
  return (
    <>
      <WaitingAnnouncement />
      <AnsweredAnnouncement key={chatId} />
    </>
  );
}

function WaitingAnnouncement() {
  const { text } = useI18n();
  const { model, source, waitsForPerson } = useOpenChat();
  const asked = waitsForPerson ? model.turns.at(-1)?.permissions.find(({ pending }) => pending) : undefined;
  const question = asked?.native?.request.questions[0]?.text;
  return (
    <div role="alert" className="sr-only">
      {asked && (
        <>
          {text(question === undefined ? "chat.permission.groupLabel" : "chat.question.title")}:{" "}
          {question ?? <PermissionHeadline permission={asked} agent={source.agent} text={text} />}
        </>
      )}
    </div>
  );
}

/** Says so once the work that the person waited for here has ended with an answer. */
function AnsweredAnnouncement() {
  const { text } = useI18n();
  const { model, source, running } = useOpenChat();
  const [hasWorked, setHasWorked] = useState(running);
  if (running && !hasWorked) setHasWorked(true);
  const last = model.turns.at(-1);
  const hasAnswered = hasWorked && !running && last?.completed && last.text !== "";
  return (
    <div role="status" className="sr-only">
      {hasAnswered && text("chat.answered", { agent: source.agent })}
    </div>
  );
}
