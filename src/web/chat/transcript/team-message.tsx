import { Disclosure, RawText } from "../../ui/disclosure";
import { MessageMarkdown } from "../markdown/text";

interface TeamMessageBodyProps {
  readonly body: string;
  readonly subject: string;
  readonly showDetails: string;
  readonly hideDetails: string;
  readonly raw?: string;
}

/** What one coworker wrote to another, who may have got it as data. */
export function TeamMessageBody({ body, subject, showDetails, hideDetails, raw }: TeamMessageBodyProps) {
  const value = parseTeamMessageBody(body);
  const details = raw ?? (value === undefined ? undefined : body);
  return (
    <>
      <MessageMarkdown text={teamMessageText(body, value, subject)} />
      {details !== undefined && (
        <Disclosure label={(expanded) => (expanded ? hideDetails : showDetails)}>
          <RawText text={details} />
        </Disclosure>
      )}
    </>
  );
}

/** The data in a message's body; undefined where it is none. A mere "42" or "true" is what somebody says. */
export function parseTeamMessageBody(body: string): unknown {
  try {
    const value: unknown = JSON.parse(body);
    return typeof value === "string" || (typeof value === "object" && value !== null) ? value : undefined;
  } catch {
    return undefined;
  }
}

export function teamMessageText(body: string, value: unknown, subject: string): string {
  if (value === undefined) return body || subject;
  if (typeof value === "string") return value || subject;
  const isPlain = typeof value === "object" && value !== null && !Array.isArray(value);
  const message = isPlain && "message" in value ? value.message : undefined;
  return typeof message === "string" && message !== "" ? message : subject;
}
