/*
 * Shows the project's plug-ins as a list and lets the user add, update and remove them. The list
 * is an array of strings in the editor's state, each a package name or a folder path, and a row
 * knows its plug-in by that string alone. Both ways of adding meet in one function: it asks for
 * trust, installs if the source is npm, loads the plug-in and then appends the string. A row reads
 * its own title and version, closes or reloads its plug-in, and leaves it to the parent to change
 * the list.
 */
import { files, modules, paths } from "desktop-shell/page";
import { Plus, RotateCw, X } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { addPackage, updatePackage } from "../../../project/install/package-managers.ts";
import { askForTrust } from "../../../project/load/trust.ts";
import { openSingleFolderDialog } from "../../../tools/dialog.ts";
import { closePlugin, type EditorPlugin, locatePlugin, reloadPlugin, requirePlugin } from "../../../tools/plugin.ts";
import { projectConfiguration } from "../../../tools/project-configuration.ts";
import { isProjectTrusted } from "../../../tools/project-trust.ts";
import { reasonOf } from "../../../tools/reason.ts";
import { Button } from "../../../ui/button.tsx";
import { Dialog, DialogContent, DialogHeader, DialogTitle, showConfirm, showPrompt } from "../../../ui/dialog.tsx";
import {
	DropdownMenu,
	DropdownMenuContent,
	DropdownMenuItem,
	DropdownMenuLabel,
	DropdownMenuSeparator,
	DropdownMenuTrigger,
} from "../../../ui/dropdown-menu.tsx";
import { Separator } from "../../../ui/separator.tsx";
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";
import { toast } from "../../../ui/toaster.tsx";
import type { Editor } from "../../main.tsx";

/** The plug-ins of the project. Changes apply at once; the next save of the project stores the list. */
export function EditorEditProjectPluginComponent({ editor }: { editor: Editor }) {
	// The hook stands before the early return, because React needs the same hooks in every render.
	const [installing, setInstalling] = useState(false);
	const { plugins, projectPath } = editor.state;
	if (projectPath === null) {
		return null;
	}

	/** Whatever fails, the list stays as it was. */
	async function add(nameOrPath: string, install?: (projectFolder: string) => Promise<unknown>) {
		// The path is read once, so trust, install and loading all refer to the same project file.
		const { path } = projectConfiguration;
		if (!path || !(await askForTrust(paths.dirname(path)))) {
			return;
		}
		// A folder from disk comes without an install function, so the waiting dialog stays closed
		// for it.
		setInstalling(install !== undefined);
		try {
			// The package manager works in the folder of the project, while requirePlugin gets the
			// path of the project file itself.
			await install?.(paths.dirname(path));
			await requirePlugin(editor, { pluginNameOrPath: nameOrPath, projectPath: path });
			// This comes after the loading, so a plug-in that throws is never listed. The function
			// form takes the list as it is now, which may differ from the one rendered before the
			// awaits.
			editor.setState(({ plugins }) => ({ plugins: [...plugins, nameOrPath] }));
		} catch (error) {
			tellInvalid(editor, "Invalid plugin.", error);
		} finally {
			// This runs after a failure too; otherwise the waiting dialog would stay open over the
			// editor.
			setInstalling(false);
		}
	}

	async function addFromRegistry() {
		const answer = await showPrompt("Package name", "Please provide the name of the plugin's package on npm");
		// A canceled or empty prompt gives null here and ends below without a message.
		const location = answer && projectConfiguration.path ? locatePlugin(answer, projectConfiguration.path) : null;
		if (location === null || !answer) {
			return;
		}
		// An answer that points to a folder is refused here, since folders have their own menu
		// item.
		if (!location || location.isLocal) {
			tellInvalid(editor, "Invalid plugin.", new Error(`"${answer}" is not the name of a package.`));
			return;
		}
		// A version only says what to install now, and isn't part of the plug-in's name.
		const name = answer.replace(/(?<=.)@[^@/]*$/, "");
		await add(name, (folder) => addPackage(editor.state.packageManager ?? "yarn", folder, answer));
	}

	// The chosen folder's path itself becomes the entry in the list. Nothing is installed for it.
	async function addFromDisk() {
		const folder = openSingleFolderDialog("Select plugin's directory.");
		if (folder) {
			await add(folder);
		}
	}

	// toSpliced returns a new array and leaves the one in the state untouched. The caller passes
	// the index of the first equal entry: from ["a", "b", "a"], removing either "a" leaves ["b",
	// "a"].
	const remove = (index: number) => editor.setState(({ plugins }) => ({ plugins: plugins.toSpliced(index, 1) }));
	// The keys of the rows count the equal entries before them, so ["a", "b", "a"] gives "a 0", "b
	// 0" and "a 1".
	return (
		<div className="flex flex-col gap-3">
			<Separator />
			<div className="flex items-center justify-between">
				<div className="font-medium">Plugins</div>
				<DropdownMenu>
					<DropdownMenuTrigger asChild>
						<Button variant="secondary" size="icon" aria-label="Add Plugin" className="rounded-full">
							<Plus />
						</Button>
					</DropdownMenuTrigger>
					<DropdownMenuContent align="end">
						<DropdownMenuLabel>Add Plugin</DropdownMenuLabel>
						<DropdownMenuSeparator />
						<DropdownMenuItem onSelect={() => void addFromRegistry()}>From npm</DropdownMenuItem>
						<DropdownMenuItem onSelect={() => void addFromDisk()}>From local disk</DropdownMenuItem>
					</DropdownMenuContent>
				</DropdownMenu>
			</div>
			{plugins.map((pathOrName, index) => (
				<EditorEditProjectPluginItemComponent
					// The list may contain a plug-in twice.
					key={`${pathOrName} ${plugins.slice(0, index).filter((other) => other === pathOrName).length}`}
					editor={editor}
					pathOrName={pathOrName}
					onRemoved={() => remove(plugins.indexOf(pathOrName))}
				/>
			))}
			<Waiting open={installing} title="Installing" />
		</div>
	);
}

interface PluginInformation {
	title: string;
	description: string;
	/**
	 * Either empty or with exactly one "v" put in front by readInformation.
	 */
	version: string;
}

interface EditorEditProjectPluginItemProps {
	editor: Editor;
	pathOrName: string;
	/** Takes it out of the list. */
	onRemoved: () => void;
}

export function EditorEditProjectPluginItemComponent({ editor, pathOrName, onRemoved }: EditorEditProjectPluginItemProps) {
	// Null means that reading hasn't finished. The row can be removed in all three cases, so a
	// broken plug-in doesn't get stuck in the list.
	const [information, setInformation] = useState<PluginInformation | "unreadable" | null>(null);
	const [upgrading, setUpgrading] = useState(false);
	const { projectPath } = editor.state;
	// Both handlers return early without a project, so the fallback path never reaches the plug-in
	// functions.
	const options = { pluginNameOrPath: pathOrName, projectPath: projectPath ?? "" };
	// Decides whether the Update button is shown. A plug-in that can't be located compares as
	// false and gets none.
	const isFromNpm = projectPath !== null && locatePlugin(pathOrName, projectPath)?.isLocal === false;

	// Because upgrading is a dependency, the end of an update reads the information again and the
	// row shows the new version. While the update runs, nothing is read.
	useEffect(() => {
		if (projectPath && !upgrading) {
			readInformation(pathOrName, projectPath).then(setInformation, (error) => {
				console.error(error);
				setInformation("unreadable");
			});
		}
	}, [pathOrName, projectPath, upgrading]);

	async function handleRemove() {
		if (!projectPath || !(await showConfirm("Remove plugin", "Are you sure you want to remove this plugin?"))) {
			return;
		}
		try {
			await closePlugin(editor, options);
		} catch (error) {
			// A plug-in that fails to close is still taken out of the list below; the failure is
			// only reported.
			console.error(error);
			editor.layout.console.error(`Failed to remove plugin: ${reasonOf(error)}`);
		}
		onRemoved();
	}

	// Closes the running plug-in, updates its package and loads it again, in this order. The first
	// two steps catch their own errors, so a failure there is reported and the reload still takes
	// place.
	async function handleUpdate() {
		if (!projectPath || !(await askForTrust(paths.dirname(projectPath)))) {
			return;
		}
		setUpgrading(true);
		try {
			await closePlugin(editor, options).catch((error) =>
				tellInvalid(editor, "Invalid plugin. Failed to close plugin before upgrading.", error),
			);
			// The version that is still there is loaded again after a failure.
			await updatePackage(editor.state.packageManager ?? "yarn", paths.dirname(projectPath), pathOrName).catch((error) =>
				tellInvalid(editor, "The plugin could not be updated.", error),
			);
			await reloadPlugin(editor, options);
		} catch (error) {
			tellInvalid(editor, "Invalid plugin.", error);
		} finally {
			// Closes the waiting dialog and also triggers the effect that reads the version.
			setUpgrading(false);
		}
	}

	return (
		<article aria-label={pathOrName} className="flex items-center gap-4 rounded-lg border p-3">
			{information === "unreadable" ? (
				<>
					<div className="grid size-9 shrink-0 place-content-center rounded-full bg-destructive text-destructive-foreground">
						<X className="size-5" />
					</div>
					<Description title={`Failed to load ...${paths.basename(pathOrName)}`} small={pathOrName} />
				</>
			) : (
				<Description title={information?.title} small={`${pathOrName} ${information?.version ?? ""}`}>
					{information?.description}
				</Description>
			)}
			<div className="flex flex-col gap-1">
				{isFromNpm && (
					<Button variant="ghost" size="icon" aria-label="Update" className="rounded-full" onClick={handleUpdate}>
						<RotateCw />
					</Button>
				)}
				<Button variant="ghost" size="icon" aria-label="Remove" className="rounded-full" onClick={handleRemove}>
					<X />
				</Button>
			</div>
			<Waiting open={upgrading} title="Upgrading..." />
		</article>
	);
}

function Description({ title, small, children }: { title?: string; small: string; children?: ReactNode }) {
	return (
		<div className="min-w-0 flex-1">
			<div className="truncate text-lg font-medium">{title}</div>
			<div>{children}</div>
			<div className="break-all text-xs text-muted-foreground">{small}</div>
		</div>
	);
}

/** The dialog is blocked meanwhile and can't be closed. */
function Waiting({ open, title }: { open: boolean; title: string }) {
	return (
		<Dialog open={open}>
			<DialogContent showCloseButton={false} className="w-fit">
				<DialogHeader>
					<DialogTitle>{title}</DialogTitle>
				</DialogHeader>
				<SpinnerUIComponent wrapperClass="justify-center px-16 py-4" width={40} color="var(--ring)" secondaryColor="var(--input)" />
			</DialogContent>
		</Dialog>
	);
}

/** How a plug-in describes itself. Until the user trusts the project, only its manifest is read and none of its code runs. */
async function readInformation(pathOrName: string, projectPath: string): Promise<PluginInformation> {
	const location = locatePlugin(pathOrName, projectPath);
	if (!location) {
		throw new Error(`"${pathOrName}" is neither a folder nor the name of a package.`);
	}
	// The manifest is read in both cases, because the version comes from it even when the
	// plug-in's code is loaded.
	const manifest = await files.readJson<{ name?: string; description?: string; version?: string }>(
		paths.join(location.path, "package.json"),
	);
	// This check must precede modules.require, since requiring a module runs its code.
	const isTrusted = await isProjectTrusted(paths.dirname(projectPath));
	const plugin: Partial<EditorPlugin> = isTrusted
		? (modules.require(location.path, projectPath) as EditorPlugin) // the contract of plug-ins
		: { title: manifest.name, description: manifest.description };
	// Versions "1.2.0" and "v1.2.0" both become "v1.2.0".
	return {
		title: plugin.title ?? "Unnamed Plugin",
		description: plugin.description ?? "No description provided.",
		version: manifest.version ? `v${manifest.version.replace(/^v/, "")}` : "",
	};
}

function tellInvalid(editor: Editor, message: string, error: unknown) {
	// Within this function, console is the editor's own console panel and hides the global one.
	const { console } = editor.layout;
	console.error(message);
	if (error instanceof Error && error.message) {
		console.error(error.message);
	}
	toast.error(`${message} ${reasonOf(error)}`);
}
