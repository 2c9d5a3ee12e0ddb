/*
 * Shows a dialog that gathers commands, objects of the scene and asset files in one searchable
 * list. Opening it starts a file search whose result arrives in the state later, while the other
 * groups are built anew on each render. Every row is an Entry, so a single handler can run
 * whatever was picked and then close the dialog. A closed palette renders nothing but keeps its
 * state, so files found earlier are there at once when it opens again.
 */
import { files, paths } from "desktop-shell/page";
import type { Node, PlainRecord } from "korvale";
import { Box, File, type LucideIcon, Plus, SquareTerminal } from "lucide-react";
import { Component } from "react";
import { isGameRunning } from "../../../tools/activity.ts";
import { isMesh } from "../../../tools/guards/nodes.ts";
import { getAllLights } from "../../../tools/light/cluster.ts";
import { isNodeVisibleInGraph } from "../../../tools/node/metadata.ts";
import { onSelectedAssetChanged } from "../../../tools/observables.ts";
import { keepOwn, listOwn } from "../../../tools/scene/contents.ts";
import { CommandDialog, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList } from "../../../ui/command.tsx";
import { addObject, getAddGroups } from "../../commands/add.ts";
import { getCommands, isCommandEnabled } from "../../commands.ts";
import { selectObject } from "../../edits/select-object.ts";
import type { GraphObject } from "../../graph-object.ts";
import { giveKeyboardToScene } from "../../keyboard-scope.ts";
import type { Editor } from "../../main.tsx";

/** A line of the palette. */
interface Entry {
	/** Distinguishes it from others with the same text. */
	key: string;
	/**
	 * Shown and searched. The row's value also contains the key, so two objects that are both
	 * named "Box" remain separate rows.
	 */
	text: string;
	isDisabled?: boolean;
	/** In place of its group's. */
	icon?: LucideIcon | undefined;
	run(): unknown;
}

interface CommandPaletteState {
	open: boolean;
	files: Entry[];
}

/** Ctrl+P: finds commands, objects of the scene and asset files by a part of their name. */
export class CommandPalette extends Component<{ editor: Editor }, CommandPaletteState> {
	override state: CommandPaletteState = { open: false, files: [] };

	setOpen(open: boolean): void {
		this.setState({ open });
		if (open) {
			// Not awaited: the palette opens at once with the files of the last search, and the
			// new ones replace them when they arrive.
			void this._refreshAssetFiles();
		}
	}

	override render() {
		if (!this.state.open) {
			return null;
		}
		const { editor } = this.props;
		// A command whose palette is neither "Commands" nor "Scene" matches no call of this and
		// gets no row.
		const listCommands = (palette: "Commands" | "Scene"): Entry[] =>
			getCommands()
				.filter((command) => command.palette === palette)
				.map((command) => ({
					key: command.id,
					text: command.text,
					icon: command.icon,
					isDisabled: !isCommandEnabled(editor, command),
					run: () => command.run(editor),
				}));
		// Only an explicit false keeps an add command out; one that doesn't set palette is listed.
		// Lights come before the other kinds.
		const added = getAddGroups({ lightsFirst: true })
			.flatMap(({ commands }) => commands.filter(({ palette }) => palette !== false))
			.map(
				(command): Entry => ({
					key: command.id,
					text: command.text,
					isDisabled: isGameRunning(),
					run: () => addObject(editor, command),
				}),
			);
		// The heading becomes part of each row's React key, so the same id may occur in two
		// groups.
		const groups: [heading: string, icon: LucideIcon, entries: Entry[]][] = [
			["Commands", SquareTerminal, listCommands("Commands")],
			["Scene", Plus, [...added, ...listCommands("Scene")]],
			["Hierarchy", Box, this._listObjects()],
			["Files", File, this.state.files],
		];
		return (
			<CommandDialog open onOpenChange={(open: boolean) => this.setOpen(open)} title="Command palette">
				<CommandInput placeholder="Type a command or search..." />
				<CommandList>
					<CommandEmpty>No results found.</CommandEmpty>
					{groups.map(([heading, GroupIcon, entries]) => (
						<CommandGroup key={heading} heading={heading}>
							{entries.map(({ icon: Icon = GroupIcon, ...entry }) => (
								<CommandItem
									key={`${heading}-${entry.key}`}
									value={`${entry.text} ${entry.key}`}
									keywords={[entry.text]}
									disabled={entry.isDisabled}
									onSelect={() => this._executeCommand(entry)}
								>
									<Icon className="size-4" />
									{entry.text}
								</CommandItem>
							))}
						</CommandGroup>
					))}
				</CommandList>
			</CommandDialog>
		);
	}

	private _executeCommand(entry: Entry) {
		// The command starts while the palette is still open, and the palette closes without
		// waiting for a promise it may return.
		void entry.run();
		this.setOpen(false);
	}

	/** Made anew for each drawing: stored, those of a game would keep it in memory after its end. */
	private _listObjects(): Entry[] {
		const { editor } = this.props;
		const scene = editor.layout.preview.shownScene;
		if (!scene) {
			return [];
		}
		// A mesh with a _masterMesh gets no row of its own, even if the graph would show it.
		const isListed = (node: Node) => isNodeVisibleInGraph(node) && !(isMesh(node) && node._masterMesh);
		const objects: (Node | PlainRecord)[] = [
			...listOwn(scene, "meshes").filter(isListed),
			...keepOwn(getAllLights(scene)).filter(isListed),
			...listOwn(scene, "cameras").filter(isListed),
			...listOwn(scene, "particleSystems").filter((system) => !system.isNodeGenerated),
			...listOwn(scene, "transformNodes").filter(isListed),
		];
		return objects.map((object) => ({
			key: object.id,
			text: object.name,
			run: () => {
				// The object is captured when the row is drawn, so picking it needs no search by
				// id or name.
				selectObject(editor, object as GraphObject, { focus: true }); // the scene's particle systems are whole objects
				giveKeyboardToScene();
			},
		}));
	}

	private async _refreshAssetFiles() {
		const { projectPath } = this.props.editor.state;
		// The assets folder is found from the project's path, so without a project there is
		// nothing to search.
		if (!projectPath) {
			return;
		}
		try {
			// The bracketed letters match any case. Both a file "Level.SCENE" and whatever lies in
			// a folder "level.scene" are left out, at any depth below the assets folder.
			const found = await files.glob("**/*", {
				cwd: paths.join(paths.dirname(projectPath), "assets"),
				ignore: ["**/*.[sS][cC][eE][nN][eE]", "**/*.[sS][cC][eE][nN][eE]/**"],
				absolute: true,
				nodir: true,
			});
			this.setState({
				files: found.map((file) => ({
					key: file,
					text: paths.basename(file),
					// Picking a file only announces its absolute path; what follows is up to the
					// observers.
					run: () => onSelectedAssetChanged.notify(file),
				})),
			});
		} catch {
			// If a search fails, the rows of the last successful one stay.
		}
	}
}
