/*
 * Draws the assistant panel around its terminal: the header with its menu, a welcome text, what
 * stands in the terminal's place and the bar after an exit. Nearly everything is derived from the
 * state, agent and chosen path passed in, and user choices go back through the actions object, so
 * these components start or stop nothing themselves. The status picks the placeholder, and it
 * yields nothing once the terminal should be seen. The only local state is whether the install
 * command has been copied.
 */
import { system } from "desktop-shell/page";
import { Ellipsis, Plus, X } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { Agent } from "../../../tools/agents/agent.ts";
import { agents } from "../../../tools/agents/index.ts";
import { isWindows } from "../../../tools/os.ts";
import { Button } from "../../../ui/button.tsx";
import {
	DropdownMenu,
	DropdownMenuContent,
	DropdownMenuItem,
	DropdownMenuLabel,
	DropdownMenuRadioGroup,
	DropdownMenuRadioItem,
	DropdownMenuSeparator,
	DropdownMenuTrigger,
} from "../../../ui/dropdown-menu.tsx";
import { focusAfterLayer } from "../../../ui/focus-after-layer.ts";
import { PanelToolbar } from "../../../ui/panel-toolbar.tsx";
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";
import { EditorAssistantIcon } from "../../assistant-icon.tsx";
import { LeaveTerminalHint } from "../../leave-terminal.tsx";
import type { Editor } from "../../main.tsx";
import type { AssistantState } from "./assistant.tsx";

/** What the user can do beside typing. */
export interface AssistantActions {
	/**
	 * True resumes the last conversation and false begins a new one. The "Try again" buttons pass
	 * false too, so a retry doesn't resume anything.
	 */
	restart(resume: boolean): void;
	chooseAgent(id: string): void;
	locateExecutable(): void;
	/**
	 * Offered only while the user has chosen a program, as there is nothing to go back from
	 * otherwise.
	 */
	findAutomatically(): void;
	/** Focuses the agent's terminal. False if there is none. */
	goOn(): boolean;
}

/**
 * Shared by the header, the placeholder and the notice about a missing agent, so the placeholder
 * can hand its props on unchanged.
 */
interface Props {
	state: AssistantState;
	agent: Agent;
	/** The program that the user has chosen for the agent. */
	chosenPath: string | null;
	actions: AssistantActions;
}

/**
 * The activity takes the place of the agent's name and version while there is one, and with
 * neither the text stays empty. When the menu closes, goOn() is tried first: if it has focused the
 * terminal, the menu must not move the focus back to its button, so the default is prevented.
 * Otherwise focusAfterLayer handles the event. Another agent can't be chosen while one is being
 * searched for or started.
 */
export function AssistantHeader({ editor, state, agent, chosenPath, actions }: Props & { editor: Editor }) {
	const { activity, executable, status } = state;
	// Both ways to begin a conversation need a project. Choosing an agent or locating its
	// executable works without one.
	const hasProject = editor.state.projectPath !== null;
	return (
		<PanelToolbar aria-label="AI Assistant" className="px-2">
			<EditorAssistantIcon workState={editor.state.assistantWorkState} size={16} />
			<h2 className="truncate font-medium">AI Assistant</h2>
			<span className="flex min-w-0 flex-1 items-center gap-1.5 text-muted-foreground text-xs">
				{activity && <span className="size-2 shrink-0 animate-pulse rounded-full bg-success" />}
				<span className="truncate">{activity ?? (executable && `${agent.name} ${executable.version}`)}</span>
			</span>
			{state.status === "running" && <LeaveTerminalHint />}
			<Button variant="ghost" size="icon" title="New conversation" disabled={!hasProject} onClick={() => actions.restart(false)}>
				<Plus />
			</Button>
			<DropdownMenu>
				<DropdownMenuTrigger asChild>
					<Button variant="ghost" size="icon" title="Agent">
						<Ellipsis />
					</Button>
				</DropdownMenuTrigger>
				<DropdownMenuContent align="end" onCloseAutoFocus={(event) => (actions.goOn() ? event.preventDefault() : focusAfterLayer(event))}>
					<DropdownMenuItem disabled={!hasProject} onClick={() => actions.restart(true)}>
						Resume last conversation
					</DropdownMenuItem>
					<DropdownMenuSeparator />
					<DropdownMenuLabel>Agent</DropdownMenuLabel>
					<DropdownMenuRadioGroup value={agent.id} onValueChange={actions.chooseAgent}>
						{agents.map(({ id, name }) => (
							<DropdownMenuRadioItem key={id} value={id} disabled={status === "searching" || status === "starting"}>
								{name}
							</DropdownMenuRadioItem>
						))}
					</DropdownMenuRadioGroup>
					<DropdownMenuSeparator />
					<DropdownMenuItem onClick={actions.locateExecutable}>Locate {agent.name} executable...</DropdownMenuItem>
					<DropdownMenuItem disabled={chosenPath === null} onClick={actions.findAutomatically}>
						Find {agent.name} automatically
					</DropdownMenuItem>
					<DropdownMenuSeparator />
					<DropdownMenuItem onClick={() => system.openUrl(agent.setupUrl)}>{agent.name} documentation...</DropdownMenuItem>
				</DropdownMenuContent>
			</DropdownMenu>
			<Button variant="ghost" size="icon" title="Hide" onClick={() => editor.setAssistantOpen(false)}>
				<X />
			</Button>
		</PanelToolbar>
	);
}

/**
 * The right padding keeps the text clear of the close button, which is positioned absolutely.
 * Whether the welcome is shown is up to the parent: closing only calls onClose.
 */
export const AssistantWelcome = ({ onClose }: { onClose(): void }) => (
	<div className="relative shrink-0 border-b px-4 py-3 pr-10">
		<p className="bg-gradient-to-r from-[#a84a2a] via-[#7440d0] to-[#0b7560] bg-clip-text dark:from-[#d97757] dark:via-[#9b6bf2] dark:to-[#3ec9a7] font-semibold text-transparent">
			You bring the vision and the art direction.
		</p>
		<p className="text-muted-foreground">Let the AI build with your art and code the gameplay for you.</p>
		<Button variant="ghost" size="icon-sm" title="Close" className="absolute top-2 right-2" onClick={onClose}>
			<X />
		</Button>
	</div>
);

/** Stands where the terminal will be. */
export function AssistantPlaceholder(props: Props) {
	const { state, agent, actions } = props;
	// The record is keyed by every status, so a new one doesn't compile until it is decided here
	// what it shows. The values are functions, so only the elements of the current status are
	// created.
	const content: Record<AssistantState["status"], () => ReactNode> = {
		idle: () => <Notice title="No Project Open">Open a project to use the AI assistant.</Notice>,
		"no-project": () => <Notice title="No Project Open">Open a project to use the AI assistant.</Notice>,
		searching: () => <Waiting>Looking for {agent.name}...</Waiting>,
		starting: () => <Waiting>Starting {agent.name}...</Waiting>,
		"not-found": () => <NotFound {...props} />,
		// The message can be selected, so that users can copy it, and it wraps anywhere because it
		// may contain long paths.
		error: () => (
			<Notice title="The assistant failed to start">
				<p className="wrap-anywhere select-text">{state.error}</p>
				<Button onClick={() => actions.restart(false)}>Try again</Button>
			</Notice>
		),
		// Null for these two leaves the terminal uncovered, also after the exit, when its last
		// output can still be read.
		running: () => null,
		exited: () => null,
	};
	// With null the wrapper is left out as well. It fills the whole area and would otherwise lie
	// over the terminal, even when empty.
	const shown = content[state.status]();
	return (
		shown && (
			<div className="absolute inset-0 grid grid-cols-[minmax(0,1fr)] place-items-center overflow-x-hidden overflow-y-auto p-4">
				{shown}
			</div>
		)
	);
}

const Notice = ({ title, children }: { title: string; children: ReactNode }) => (
	<div className="flex w-full max-w-md flex-col items-center gap-3 text-center text-muted-foreground">
		<h3 className="font-semibold text-foreground text-lg">{title}</h3>
		{children}
	</div>
);

const Waiting = ({ children }: { children: ReactNode }) => (
	<div className="flex flex-col items-center gap-3 text-muted-foreground">
		<SpinnerUIComponent width={32} />
		<p>{children}</p>
	</div>
);

/**
 * Covers two cases. With a chosen path, that program is what failed, so the path is shown together
 * with a button to search automatically instead. Without one, the agent wasn't found, and the
 * install command for the current system is shown, with the desktop app as an alternative if the
 * agent names one. Both cases offer the other agents, leaving out the current one.
 */
function NotFound({ agent, chosenPath, actions }: Props) {
	const { name, modelName, account, desktopApp } = agent;
	return (
		<Notice title={`${name} is required`}>
			<p>
				The assistant runs {name}, installed on this computer, and connects it to the editor so {modelName} can build your scene and add
				assets to your project. It uses your own {account}: sign in from this panel the first time.
			</p>
			{chosenPath ? (
				<p className="wrap-anywhere">The executable you chose doesn't work: {chosenPath}</p>
			) : (
				<>
					<p>
						{name} was not found. Install it with the following command in a {isWindows() ? "PowerShell" : "terminal"}
						{desktopApp && `, or with ${desktopApp}`}, then try again:
					</p>
					<InstallCommand key={agent.id} command={agent.getInstallCommand(isWindows())} />
				</>
			)}
			<div className="flex flex-wrap justify-center gap-2">
				<Button onClick={() => actions.restart(false)}>Try again</Button>
				<Button variant="secondary" onClick={actions.locateExecutable}>
					Locate executable...
				</Button>
				{chosenPath && (
					<Button variant="secondary" onClick={actions.findAutomatically}>
						Find automatically
					</Button>
				)}
				<Button variant="secondary" onClick={() => system.openUrl(agent.setupUrl)}>
					Installation guide
				</Button>
			</div>
			<div className="flex flex-wrap justify-center">
				{agents
					.filter(({ id }) => id !== agent.id)
					.map(({ id, name }) => (
						<Button key={id} variant="link" className="h-auto whitespace-normal" onClick={() => actions.chooseAgent(id)}>
							Use {name} instead
						</Button>
					))}
			</div>
		</Notice>
	);
}

/** The editor never runs this command: the user has to. */
function InstallCommand({ command }: { command: string }) {
	// Set only after the clipboard has been written, so "Copied" isn't shown for a failed attempt.
	// It never goes back by itself. The caller keys this component by agent, so that switching
	// agents mounts a new one and the label doesn't carry over to another command.
	const [isCopied, setCopied] = useState(false);
	return (
		<div className="flex w-full items-center gap-2 rounded-md border bg-field p-2">
			<code className="wrap-anywhere min-w-0 flex-1 select-text text-left text-foreground text-xs">{command}</code>
			<Button size="sm" variant="secondary" onClick={() => void system.writeClipboard(command).then(() => setCopied(true))}>
				{isCopied ? "Copied" : "Copy"}
			</Button>
		</div>
	);
}

/**
 * A code of 0 and an unknown code (null) both leave out the parentheses, while 1 gives "exited
 * (code 1)". The bar lies over the lower edge only, so the output above it stays visible.
 */
export const ExitedBar = ({ agent, exitCode, actions }: { agent: Agent; exitCode: number | null; actions: AssistantActions }) => (
	<div className="absolute inset-x-0 bottom-0 flex flex-wrap items-center gap-2 border-t bg-popover p-2">
		<span className="flex-1 whitespace-nowrap">
			{agent.name} exited{exitCode ? ` (code ${exitCode})` : ""}.
		</span>
		<Button size="sm" variant="secondary" onClick={() => actions.restart(true)}>
			Resume conversation
		</Button>
		<Button size="sm" onClick={() => actions.restart(false)}>
			New conversation
		</Button>
	</div>
);
