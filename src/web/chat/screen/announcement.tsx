import { useI18n } from "../../i18n/use-i18n";
import { useOpenChat } from "../open/open-chat";
import { PermissionHeadline } from "../transcript/permission/card";

/** Tells a person who cannot see the screen what their coworker waits for, wherever the transcript stands. */
export function WaitingAnnouncement() {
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
