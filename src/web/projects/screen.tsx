import { ALL_PROJECTS_HASH } from "../router/hashes";
import type { Route } from "../router/parse-route";
import { continueAt } from "../router/router";
import { useCompactHeader } from "../ui/page-chrome";
import { NewProjectDialog } from "./new-project";
import { ProjectsOverview } from "./overview";

interface ProjectsScreenProps {
  readonly route: Pick<Route, "name"> & { readonly fromOverview?: true };
  readonly narrow: boolean;
}

/** The list of projects stays as it is while a new one stands over it. On a phone the list is the sidebar's. */
export function ProjectsScreen({ route, narrow }: ProjectsScreenProps) {
  const isPhone = useCompactHeader();
  const isNew = route.name === "new-project";
  const before = route.fromOverview ? ALL_PROJECTS_HASH : isPhone ? "#/projects" : "#/";
  return (
    <>
      {!(isPhone && isNew) && <ProjectsOverview narrow={narrow} />}
      {isNew && <NewProjectDialog onClose={() => continueAt(before)} />}
    </>
  );
}
