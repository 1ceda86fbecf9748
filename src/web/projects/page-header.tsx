/*
 * Draws the top of a project's page: a way back to all projects on a phone, the title with the
 * folder, the buttons, and a warning for a network folder. ProjectPage hands in plain values,
 * while the menu's entries, the folder action and the dialogs come from useProjectMenu. The header
 * has to render those dialogs itself, beside the menu whose entries open them.
 */
import { useNetworkFolder } from "../actions/folder-menu";
import { featureOff } from "../device/bridge";
import { useI18n } from "../i18n/use-i18n";
import { ALL_PROJECTS_HASH } from "../router/hashes";
import { Banner } from "../ui/banner";
import { Button } from "../ui/button";
import { Icon } from "../ui/icon";
import { Breadcrumbs, PageHeader } from "../ui/page-chrome";
import { ProjectMenu, useProjectMenu } from "./page-menu";
import { folderBreadcrumb } from "./suggestions";

interface ProjectPageHeaderProps {
  readonly id: string;
  readonly name: string;
  readonly folder: string;
  /**
   * Puts the archived label before the folder in the line under the title. It does not disable the
   * button for a new thread; a missing onNewThread does.
   */
  readonly archived: boolean;
  /** Left out where none can begin. */
  readonly onNewThread?: (() => void) | undefined;
}

export function ProjectPageHeader(props: ProjectPageHeaderProps) {
  const { id, name, folder, archived, onNewThread } = props;
  const { text } = useI18n();
  // One call supplies the folder button, the menu and the dialogs, so all three work on the same
  // state.
  const menu = useProjectMenu({ id, name, folder });
  // Decides only whether the banner is shown; the buttons stay as they are.
  const isNetwork = useNetworkFolder(folder);
  return (
    <>
      <Breadcrumbs
        phoneOnly
        ancestors={[
          { href: ALL_PROJECTS_HASH, track: "project.overview.title", label: text("project.overview.title") },
        ]}
        current={name}
      />
      <PageHeader
        title={name}
        icon="folder"
        meta={[...(archived ? [text("status.archived")] : []), folderBreadcrumb(folder)].join(" · ")}
        actions={
          <Button
            variant="primary"
            track="project.channel.newThread"
            disabled={!onNewThread}
            onClick={onNewThread}
          >
            <Icon name="plus" />
            {text("project.channel.newThread")}
          </Button>
        }
        more={
          <>
            {!featureOff("openLocally") && (
              <Button variant="secondary" track={menu.folderAction} onClick={menu.openFolder}>
                {text(menu.folderAction)}
              </Button>
            )}
            <ProjectMenu name={name} items={menu.items} />
          </>
        }
      />
      {menu.dialogs}
      {isNetwork && (
        <Banner
          tone="error"
          icon="info"
          title={text("errors.folder.title")}
          detail={text("errors.folder.network")}
          report={{
            title: text("errors.folder.title"),
            code: "errors.folder.network",
            key: "errors.folder.title",
          }}
        />
      )}
    </>
  );
}
