/*
 * Lays out the projects as a grid of cards, or shows a notice if there are none. It keeps no state
 * and passes the parent's callbacks on.
 */
import type { DashboardProjectEntry } from "../tools/local-storage.ts";
import { DashboardProjectItem } from "./item.tsx";

export interface ProjectListProps {
	projects: DashboardProjectEntry[];
	/** Project files that are open in editor windows. */
	openedProjects: string[];
	closeDashboardOnProjectOpen: boolean;
	onRemove: (project: DashboardProjectEntry) => void;
}

export default function ProjectList({ projects, openedProjects, closeDashboardOnProjectOpen, onRemove }: ProjectListProps) {
	if (projects.length === 0) {
		return <div className="flex h-full items-center justify-center text-muted-foreground">No project found.</div>;
	}
	// The path is the key, so a card keeps its state when others come or go. This relies on each
	// path being listed once.
	return (
		<div className="grid grid-cols-3 gap-6 xl:grid-cols-4 2xl:grid-cols-5">
			{projects.map((project) => (
				<DashboardProjectItem
					key={project.absolutePath}
					project={project}
					isOpened={openedProjects.includes(project.absolutePath)}
					closeDashboardOnProjectOpen={closeDashboardOnProjectOpen}
					onRemove={() => onRemove(project)}
				/>
			))}
		</div>
	);
}
