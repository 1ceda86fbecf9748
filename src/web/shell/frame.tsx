import type { ReactNode } from "react";
import type { CurrentRoute } from "../router/router";
import { PageChromeProvider } from "../ui/page-chrome";
import { PhoneTabBar, PhoneTitleBar, usePhoneTabState } from "./phone";

interface AppFrameProps {
  readonly phone: boolean;
  readonly route: CurrentRoute;
  readonly sidebar: ReactNode;
  readonly children: ReactNode;
}

/** The sidebar beside the page, or on a phone a bar above and one below it. */
export function AppFrame({ phone, route, sidebar, children }: AppFrameProps) {
  const { current, conversation, back } = usePhoneTabState(route, phone);
  return (
    <PageChromeProvider phone={phone}>
      <div className="flex h-full flex-col">
        {phone && <PhoneTitleBar route={route} back={back} />}
        <div
          className={`flex min-h-0 flex-1 ${phone && !conversation ? "pr-[env(safe-area-inset-right)] pl-[env(safe-area-inset-left)]" : ""}`}
        >
          {!phone && sidebar}
          <main className="mivo-screen relative flex min-w-0 flex-1 flex-col">{children}</main>
        </div>
        {phone && !conversation && <PhoneTabBar current={current} />}
      </div>
    </PageChromeProvider>
  );
}
