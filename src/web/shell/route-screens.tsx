import { ChatRoutes } from "../chat/screen/routes";
import { FirstCoworkerScreen } from "../coworkers/first-coworker";
import { useI18n } from "../i18n/use-i18n";
import { NewChatScreen } from "../new-chat/screen";
import { isSettingsRoute } from "../router/hashes";
import { type CurrentRoute, navigate } from "../router/router";
import { SettingsPage } from "../settings/page";
import { EmptyState } from "../ui/empty-state";
import type { WindowPlatform } from "../ui/platform";
import { phoneIndexOf } from "./phone";
import type { SidebarModel } from "./sidebar/destinations";
import { AccountRow, CoworkerList } from "./sidebar/rows";
import { BelowTitleBar, CenteredBelowTitleBar } from "./window-chrome";

interface RouteScreensProps {
  readonly route: CurrentRoute;
  readonly model: SidebarModel;
  readonly platform: WindowPlatform;
  readonly narrow: boolean;
  readonly phone: boolean;
}

/** The screen that the address names, or where a person goes on from. */
export function RouteScreens({ route, model, platform, narrow, phone }: RouteScreensProps) {
  if (isSettingsRoute(route)) return <SettingsPage />;
  if (route.name === "chat") return <ChatRoutes route={route} platform={platform} narrow={narrow} />;
  const index = phone ? phoneIndexOf(route) : null;
  if (index === "more")
    return (
      <BelowTitleBar>
        <div className="p-space-12">
          <AccountRow current={false} />
        </div>
      </BelowTitleBar>
    );
  if (model.coworkers.length === 0) return <FirstCoworkerScreen />;
  if (index === "direct")
    return (
      <BelowTitleBar>
        <div className="p-space-12">
          <CoworkerList coworkers={model.coworkers} currentChat={null} />
        </div>
      </BelowTitleBar>
    );
  if (route.name === "personal-new")
    return <NewChatScreen coworkerId={route.coworkerId} platform={platform} narrow={narrow} />;
  return <HomeScreen {...model} />;
}

function HomeScreen({ newChat, coworkers }: SidebarModel) {
  const { text } = useI18n();
  return (
    <CenteredBelowTitleBar>
      <EmptyState
        pose="sitting"
        title={text("newChat.heading", { agent: coworkers[0]?.name ?? "" })}
        {...(newChat !== null && {
          action: {
            label: text("sidebar.newChat"),
            track: "sidebar.newChat",
            onClick: () => navigate(newChat),
          },
        })}
      />
    </CenteredBelowTitleBar>
  );
}
