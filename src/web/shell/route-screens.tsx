import type { ReactNode } from "react";
import { LocalCopyBanner } from "../chat/screen/local-copy-banner";
import { ChatRoutes } from "../chat/screen/routes";
import { FirstCoworkerScreen } from "../coworkers/first-coworker";
import type { WindowPlatform } from "../device/platform";
import { NewChatScreen } from "../new-chat/screen";
import { isSettingsRoute } from "../router/hashes";
import type { CurrentRoute } from "../router/router";
import { SettingsPage } from "../settings/page";
import { useReadOnly } from "../ui/read-only";
import { BelowTitleBar } from "../window/chrome";
import { phoneIndexOf } from "./phone";
import type { SidebarModel } from "./sidebar/destinations";
import { AccountRow, CoworkerList } from "./sidebar/rows";

interface RouteScreensProps {
  readonly route: CurrentRoute;
  readonly model: SidebarModel;
  readonly platform: WindowPlatform;
  readonly narrow: boolean;
  readonly phone: boolean;
}

/** The screen that the address names. */
export function RouteScreens(props: RouteScreensProps) {
  const { route, platform, narrow } = props;
  const isChat = route.name === "chat";
  const isLocalCopy = useReadOnly();
  return (
    <>
      {isLocalCopy && !isChat && <LocalCopyBanner />}
      <div className="relative min-h-0 flex-1">
        <ChatRoutes route={route} platform={platform} narrow={narrow} />
        {!isChat && <OtherScreens {...props} />}
      </div>
    </>
  );
}

function OtherScreens({ route, model: { coworkers }, platform, narrow, phone }: RouteScreensProps) {
  if (isSettingsRoute(route)) return <SettingsPage />;
  const index = phone ? phoneIndexOf(route) : null;
  if (index === "more")
    return (
      <PhoneIndex>
        <AccountRow current={false} />
      </PhoneIndex>
    );
  const [first] = coworkers;
  if (!first) return <FirstCoworkerScreen />;
  if (index === "direct")
    return (
      <PhoneIndex>
        <CoworkerList coworkers={coworkers} currentChat={null} />
      </PhoneIndex>
    );
  // Wherever else a person lands, they can say what they need.
  const coworkerId = route.name === "personal-new" ? route.coworkerId : first.id;
  return <NewChatScreen coworkerId={coworkerId} platform={platform} narrow={narrow} />;
}

const PhoneIndex = ({ children }: { readonly children: ReactNode }) => (
  <BelowTitleBar>
    <div className="p-space-12">{children}</div>
  </BelowTitleBar>
);
