/*
 * Draws one project as a card with its preview, dates, menus and a run button. A double click,
 * Enter and the menu's Open share one handler, which leaves the opening to the main process. The
 * context menu and the "More" menu are built by the same function and so offer the same entries.
 * The state of the project's run comes from a hook and decides what the run button shows and what
 * a press on it does.
 */
import { application, paths, system } from "desktop-shell/page";
import { CircleHelp, Ellipsis, Play, Square, X } from "lucide-react";
import type { ComponentType, ReactNode } from "react";
import type { DashboardProjectEntry } from "../tools/local-storage.ts";
import { openInCode } from "../tools/process.ts";
import { reasonOf } from "../tools/reason.ts";
import { sendToMainProcess } from "../tools/window-messages.ts";
import { Button } from "../ui/button.tsx";
import { ContextMenu, ContextMenuContent, ContextMenuItem, ContextMenuSeparator, ContextMenuTrigger } from "../ui/context-menu.tsx";
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuSeparator, DropdownMenuTrigger } from "../ui/dropdown-menu.tsx";
import { SpinnerUIComponent } from "../ui/spinner.tsx";
import { toast } from "../ui/toaster.tsx";
import { Tooltip, TooltipContent, TooltipTrigger } from "../ui/tooltip.tsx";
import type { ProjectRun } from "./run/project-run.ts";
import { useProjectRun } from "./run/use-project-run.tsx";

export interface DashboardProjectItemProps {
	project: DashboardProjectEntry;
	/** Open in an editor window: the card is disabled until that window closes. */
	isOpened: boolean;
	closeDashboardOnProjectOpen: boolean;
	/**
	 * Only reports the wish to remove the project: the dashboard asks the user first and then
	 * drops the entry.
	 */
	onRemove: () => void;
}

/**
 * Created once and shared by the cards. The day has two digits, as in "March 05, 2024".
 */
const dateFormat = new Intl.DateTimeFormat("en-US", { year: "numeric", month: "long", day: "2-digit" });

export function DashboardProjectItem({ project, isOpened, closeDashboardOnProjectOpen, onRemove }: DashboardProjectItemProps) {
	// A project is named after its folder, not its file: "/games/demo/project.kvleditor" gives the
	// folder "/games/demo" and the name "demo".
	const folder = paths.dirname(project.absolutePath);
	const name = paths.basename(folder);
	const run = useProjectRun(project.absolutePath, name);

	// Sends the messages and changes nothing on the card itself. It is dimmed later, when the
	// parent passes `isOpened` as true.
	function handleLoadProject() {
		sendToMainProcess("main:usage-hook", "Project opened");
		sendToMainProcess("main:open-project", project.absolutePath, closeDashboardOnProjectOpen);
	}

	function handleOpenInVisualStudioCode() {
		// The promise isn't awaited by the menu, so its failure has to be caught here to reach the
		// user.
		openInCode(folder).catch((error) => toast.error(`Visual Studio Code could not be opened: ${reasonOf(error)}`));
	}

	// The two menus have item and separator components of their own, so these are passed in. An
	// entry that is added here appears in both menus.
	const menuItems = (Item: ComponentType<MenuItemProps>, Separator: ComponentType) => (
		<>
			<Item onSelect={handleLoadProject}>Open</Item>
			<Item onSelect={() => system.showItem(project.absolutePath)}>
				{application.platform === "darwin" ? "Show in Finder" : "Show in Explorer"}
			</Item>
			<Separator />
			<Item onSelect={handleOpenInVisualStudioCode}>Open in Visual Studio Code</Item>
			<Separator />
			<Item onSelect={onRemove} className="text-danger">
				<X className="text-danger" /> Remove
			</Item>
		</>
	);

	// Key presses on the buttons inside the card bubble up to the article. Comparing `target` with
	// `currentTarget` keeps Enter on "More" or "Run" from opening the project as well, and the
	// buttons stop double clicks for the same reason. While the project is open, `inert` also
	// keeps the keyboard out of the card, which the class for pointer events alone wouldn't do.
	return (
		<ContextMenu>
			<ContextMenuTrigger asChild>
				<article
					aria-label={name}
					className={`group flex flex-col overflow-hidden rounded-xl border bg-card outline-offset-2 transition-[outline-color,opacity] hover:outline-2 hover:outline-ring focus-visible:outline-2 focus-visible:outline-ring data-[state=open]:outline-2 data-[state=open]:outline-ring ${
						isOpened ? "pointer-events-none opacity-15" : ""
					}`}
					inert={isOpened}
					tabIndex={0}
					onDoubleClick={handleLoadProject}
					onKeyDown={(event) => event.key === "Enter" && event.target === event.currentTarget && handleLoadProject()}
				>
					<div className="grid aspect-square place-items-center overflow-hidden bg-field">
						{project.preview ? (
							<img src={project.preview} alt="" draggable={false} className="size-full object-cover" />
						) : (
							<CircleHelp className="size-16 text-muted-foreground/40" strokeWidth={1} />
						)}
					</div>
					<div className="flex flex-col gap-1 border-t px-4 py-3">
						<div className="flex h-7 items-center gap-2">
							<Tooltip>
								<TooltipTrigger asChild>
									<h3 className="min-w-0 flex-1 truncate text-lg font-medium">{name}</h3>
								</TooltipTrigger>
								<TooltipContent side="bottom" align="start">
									{name}
									<div className="text-muted-foreground">{folder}</div>
								</TooltipContent>
							</Tooltip>
							<DropdownMenu>
								<DropdownMenuTrigger asChild>
									<Button
										variant="ghost"
										size="icon"
										aria-label="More"
										className="opacity-0 focus-visible:opacity-100 group-hover:opacity-100 group-focus-visible:opacity-100 data-[state=open]:opacity-100"
										onDoubleClick={(event) => event.stopPropagation()}
									>
										<Ellipsis />
									</Button>
								</DropdownMenuTrigger>
								<DropdownMenuContent align="end">{menuItems(DropdownMenuItem, DropdownMenuSeparator)}</DropdownMenuContent>
							</DropdownMenu>
							<RunButton run={run} />
						</div>
						<div className="text-sm text-muted-foreground">
							<div>Created {dateFormat.format(project.createdAt)}</div>
							<div>Updated {dateFormat.format(project.updatedAt)}</div>
						</div>
					</div>
				</article>
			</ContextMenuTrigger>
			<ContextMenuContent>{menuItems(ContextMenuItem, ContextMenuSeparator)}</ContextMenuContent>
		</ContextMenu>
	);
}

function RunButton({ run }: { run: ProjectRun }) {
	const { state } = run;
	// Both states show the spinner, but only "preparing" disables the button. During "starting" a
	// press already calls `stop`.
	const isLaunching = state === "preparing" || state === "starting";
	// The button hides until the card is hovered or focused only while the run is resting. In the
	// other states it stays visible, so a running project can be spotted and stopped at once.
	return (
		<Button
			variant="ghost"
			size="icon"
			aria-label={state === "resting" ? "Run" : "Stop"}
			disabled={state === "preparing"}
			className={state === "resting" ? "opacity-0 focus-visible:opacity-100 group-hover:opacity-100 group-focus-visible:opacity-100" : ""}
			onClick={() => (state === "resting" ? run.start() : run.stop())}
			onDoubleClick={(event) => event.stopPropagation()}
		>
			{isLaunching ? (
				<SpinnerUIComponent width={16} color="var(--ring)" secondaryColor="var(--input)" />
			) : state === "running" ? (
				<Square className="text-danger" />
			) : (
				<Play className="text-success" />
			)}
		</Button>
	);
}

/**
 * What the entries of `menuItems` need. The item components of both menus have to accept these
 * props.
 */
interface MenuItemProps {
	onSelect: () => void;
	className?: string;
	children: ReactNode;
}
