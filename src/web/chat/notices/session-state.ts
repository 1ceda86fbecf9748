import type { I18n } from "../../i18n/use-i18n";
import { SEND_QUEUE_LIMIT, type SendQueue } from "../../stores/send-queue";
import type { BannerSpec } from "../../ui/banner-spec";
import type { ReportStart } from "../../ui/toasts";
import type { ChatBlock } from "../delivery/chat-delivery";

/** What a chat's state alone has to say: it stopped, its queue is full, or Mivo changed something by itself. */
export function sessionStateBanner(
  text: I18n["text"],
  state: ChatBlock,
  agent: string,
  count: number,
  recovered: SendQueue["recovered"] = null,
  sessionFailure?: ReportStart["sessionFailure"],
): BannerSpec | null {
  if (state === "stopped" || state === "interrupted") {
    const key = "errors.session.stopped.title";
    const title = text(key, { agent });
    const detail = text("errors.session.stopped.body", { agent });
    if (state === "interrupted") return { tone: "neutral", title, detail, icon: "info" };
    return {
      tone: "error",
      title,
      detail,
      icon: "triangle-alert",
      report: { title, code: "session.stopped", key, ...(sessionFailure && { sessionFailure }) },
    };
  }
  if (state === "full") {
    const key = "errors.queueFull.title";
    const title = text(key, { agent, count: Math.max(count, SEND_QUEUE_LIMIT) });
    return {
      tone: "neutral",
      title,
      detail: text("errors.queueFull.body", { agent }),
      icon: "clock",
      report: { title, code: "session.queue_full", key },
    };
  }
  return (
    recovered && {
      tone: "neutral",
      title: text(`chat.recovered.${recovered}.title`, { agent }),
      detail: text(`chat.recovered.${recovered}.body`, { agent }),
      icon: "info",
    }
  );
}
