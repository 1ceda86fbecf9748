import { useI18n } from "../i18n/use-i18n";
import { ALL_PROJECTS_HASH } from "../router/hashes";
import { Button } from "../ui/button";
import { Icon } from "../ui/icon";
import { Breadcrumbs, PageHeader } from "../ui/page-chrome";

interface ProjectPageHeaderProps {
  readonly name: string;
  readonly folder: string;
  readonly narrow: boolean;
  /** Left out where nobody could answer in one. */
  readonly onNewThread?: (() => void) | undefined;
}

export function ProjectPageHeader({ name, folder, narrow, onNewThread }: ProjectPageHeaderProps) {
  const { text } = useI18n();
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
        meta={folder}
        narrow={narrow}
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
      />
    </>
  );
}
