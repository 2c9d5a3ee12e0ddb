import { files, paths } from "desktop-shell/page";
import type { Node, PlainRecord } from "korvale";
import { Box, File, type LucideIcon, Plus, SquareTerminal } from "lucide-react";
import { Component } from "react";
import { isMesh, isNode } from "../../../tools/guards/nodes.ts";
import { isNodeVisibleInGraph } from "../../../tools/node/metadata.ts";
import { onSelectedAssetChanged } from "../../../tools/observables.ts";
import { CommandDialog, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList } from "../../../ui/command.tsx";
import type { GraphObject } from "../../layout/graph/tree-node.ts";
import type { Editor } from "../../main.tsx";
import { type EditorCommand, getCameraCommands, getLightCommands, getMeshCommands, getProjectCommands } from "./commands.ts";

interface CommandPaletteState {
	open: boolean;
	entities: EditorCommand[];
	files: EditorCommand[];
}

/** Ctrl+P: finds commands, objects of the scene and asset files by a part of their name. */
export class CommandPalette extends Component<{ editor: Editor }, CommandPaletteState> {
	override state: CommandPaletteState = { open: false, entities: [], files: [] };

	setOpen(open: boolean): void {
		this.setState({ open });
		if (open) {
			this._refreshEntities();
			void this._refreshAssetFiles();
		}
	}

	override render() {
		if (!this.state.open) {
			return null;
		}
		const { editor } = this.props;
		const scene = [...getLightCommands(editor), ...getMeshCommands(editor), ...getCameraCommands(editor)];
		const groups: [heading: string, icon: LucideIcon, rows: EditorCommand[]][] = [
			["Commands", SquareTerminal, getProjectCommands(editor)],
			["Scene", Plus, scene],
			["Hierarchy", Box, this.state.entities],
			["Files", File, this.state.files],
		];
		return (
			<CommandDialog open onOpenChange={(open: boolean) => this.setOpen(open)} title="Command palette">
				<CommandInput placeholder="Type a command or search..." />
				<CommandList>
					<CommandEmpty>No results found.</CommandEmpty>
					{groups.map(([heading, Icon, rows]) => (
						<CommandGroup key={heading} heading={heading}>
							{rows.map((row) => (
								<CommandItem
									key={`${heading}-${row.key}-${row.label}`}
									value={`${row.text} ${row.key}`}
									keywords={[row.text]}
									disabled={row.disabled}
									onSelect={() => this._executeCommand(row)}
								>
									<Icon className="size-4" />
									{row.text}
								</CommandItem>
							))}
						</CommandGroup>
					))}
				</CommandList>
			</CommandDialog>
		);
	}

	private _executeCommand(command: EditorCommand) {
		command.action();
		this.setOpen(false);
	}

	private _refreshEntities() {
		const { editor } = this.props;
		const scene = editor.layout.preview.scene;
		if (!scene) {
			return;
		}
		const isListed = (node: Node) => isNodeVisibleInGraph(node) && !(isMesh(node) && node._masterMesh);
		const objects: (Node | PlainRecord)[] = [
			...scene.meshes.filter(isListed),
			...scene.lights.filter(isListed),
			...scene.cameras.filter(isListed),
			...scene.particleSystems,
			...scene.transformNodes.filter(isListed),
		];
		this.setState({
			entities: objects.map((object) => ({
				key: object.id,
				text: object.name,
				label: object.name,
				action: () => showObject(editor, object as GraphObject), // the scene's particle systems are whole objects
			})),
		});
	}

	private async _refreshAssetFiles() {
		const { projectPath } = this.props.editor.state;
		if (!projectPath) {
			return;
		}
		try {
			const found = await files.glob("**/*", {
				cwd: paths.join(paths.dirname(projectPath), "assets"),
				ignore: ["**/*.[sS][cC][eE][nN][eE]", "**/*.[sS][cC][eE][nN][eE]/**"],
				absolute: true,
				nodir: true,
			});
			this.setState({
				files: found.map((file) => ({
					key: paths.basename(file),
					text: paths.basename(file),
					label: file,
					action: () => onSelectedAssetChanged.notify(file),
				})),
			});
		} catch {
			// The rows of the last walk that succeeded stay.
		}
	}
}

/** Selects an object everywhere and brings it into view. */
function showObject({ layout: { graph, inspector, preview } }: Editor, object: GraphObject) {
	graph.setSelectedNode(object);
	inspector.setEditedObject(object);
	if (isNode(object)) {
		preview.gizmo.setAttachedObject(object);
	}
	preview.focusObject(object);
}
