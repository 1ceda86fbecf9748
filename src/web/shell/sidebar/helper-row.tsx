import { markdownFirstLine } from "../../chat/markdown/plain-text";
import { type I18n, useI18n } from "../../i18n/use-i18n";
import type { HelperTask } from "../../needs-you/chat-tree";
import { chatHash } from "../../router/hashes";
import { Icon } from "../../ui/icon";
import { NavLink } from "../../ui/nav-link";
import { CHAT_LINE, rowLook, UNDER_CHAT } from "./rows";

function helperLabel({ kind, task }: HelperTask, agent: string, text: I18n["text"]): string {
  if (kind === "learning") return text("sidebar.helper.learning", { agent });
  const name = kind === "session" ? markdownFirstLine(task ?? "") : task;
  return name || text("sidebar.helper.untitled");
}

/** What goes on below a chat just now. */
export function HelperChatRow({ helper, agent }: { readonly helper: HelperTask; readonly agent: string }) {
  const { text } = useI18n();
  const { kind, sessionId, waiting } = helper;
  const label = helperLabel(helper, agent, text);
  const state = text("chat.helperCard.state", { state: waiting ? "waiting" : "working" });
  const pulses = kind === "learning" && !waiting ? "animate-pulse motion-reduce:animate-none" : "";
  return (
    <li data-menu-row="">
      <NavLink
        href={chatHash(sessionId)}
        track="shell.open.helperChat"
        title={label}
        className={`pr-space-8 ${CHAT_LINE} ${UNDER_CHAT} text-caption ${rowLook(false)}`}
      >
        <Icon name={kind === "learning" ? "sparkles" : "users"} size={12} className="shrink-0" />
        <span className="min-w-0 flex-1 truncate">{label}</span>
        <span
          role="img"
          aria-label={state}
          title={state}
          className={`size-dot shrink-0 rounded-full ${waiting ? "bg-accent-indicator" : "bg-success"} ${pulses}`}
        />
      </NavLink>
    </li>
  );
}
