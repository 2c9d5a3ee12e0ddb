/*
 * Shows one attached script: a heading with its buttons, then its switch and the properties read
 * from its source. `useScriptFile` looks at the file at first, after each reported change and when
 * the project becomes trusted, and what it finds is turned into rows. Dropping another script here
 * replaces this one, while removal is left to the caller through `onRemove`.
 */
import { files, paths, watchers } from "desktop-shell/page";
import { Bug, Copy, FileCode2, Trash2 } from "lucide-react";
import { useEffect, useMemo, useState } from "react";
import { askForTrust, onProjectTrustedObservable } from "../../../../project/load/trust.ts";
import { isOfGame } from "../../../../tools/activity.ts";
import { projectConfiguration } from "../../../../tools/project-configuration.ts";
import { isProjectTrusted } from "../../../../tools/project-trust.ts";
import type { ScriptProperty } from "../../../../tools/scripts/read-properties.ts";
import { noteOtherEdit } from "../../../../tools/undoredo.ts";
import { Button } from "../../../../ui/button.tsx";
import { removeOne } from "../../../../ui/stray-click.ts";
import { toast } from "../../../../ui/toaster.tsx";
import { useRedraw } from "../../../../ui/use-redraw.ts";
import { openInCodeEditor } from "../../../code-editor.ts";
import { assetsDragType, useDropZone } from "../../../dragged.ts";
import type { EditorWindow } from "../../../editor-window.ts";
import { Rows } from "../../../fields/rows.tsx";
import { hiddenWithoutFields, IsSearched, useIsFound, useIsSearching } from "../../../fields/search.ts";
import { EditorInspectorSwitchField } from "../../../fields/switch.tsx";
import { replaceScript, type Scripted } from "./attach.ts";
import { cachedScripts, findScriptProperties } from "./find-properties.ts";
import { makePropertyRows } from "./property-rows.tsx";
import { getScriptsFolder, type ScriptAttachment } from "./tools.ts";

interface InspectorScriptFieldProps {
	script: ScriptAttachment;
	editor: EditorWindow;
	/** The object that the script is attached to. */
	object: Scripted;
	onRemove: () => void;
}

const getProjectFolder = () => paths.dirname(projectConfiguration.path!); // there are scripts only with a project

/** Follows changes of the script's file, including those by other programs. */
function useScriptFile(editor: EditorWindow, script: ScriptAttachment, sourcePath: string | null) {
	/** Null until the file was read. */
	const [exists, setExists] = useState<boolean | null>(null);
	const [isTrusted, setTrusted] = useState(true);
	// Starts with the cached result, if there is one, so that rows can show before the file is
	// read again.
	const [properties, setProperties] = useState<ScriptProperty[] | null>(() => cachedScripts.get(sourcePath ?? "")?.output ?? null);

	// biome-ignore lint/correctness/useExhaustiveDependencies: editor and attachment are the same for as long as this shows
	useEffect(() => {
		// Without a scripts folder there is nothing to watch, and `exists` stays null.
		if (!sourcePath) {
			return;
		}
		let isShown = true;
		let looks = 0;
		const look = async () => {
			// Numbers each look so that only the latest may store its result. If a second save
			// starts look 2 while look 1 still runs, `looks` is 2 and look 1 is dropped, even if
			// it ends last.
			const number = ++looks;
			const [isThere, isTrusted] = await Promise.all([files.exists(sourcePath), isProjectTrusted(getProjectFolder())]);
			// For a file that is gone this is undefined, and the last known properties stay.
			const found = isThere ? await findScriptProperties(editor, script.key, sourcePath) : undefined;
			// A half-written file can take longer to process than the complete one that follows.
			if (isShown && number === looks) {
				setExists(isThere);
				setTrusted(isTrusted);
				if (found) {
					setProperties(found.output);
					// The properties can depend on other files as well, so those are watched from
					// now on.
					found.sources.forEach(watch);
				}
			}
		};
		const watched = new Map<string, { close(): void }>();
		const watch = (path: string) => {
			// Also ends a cycle: a look watches its sources, and each new watcher calls for
			// another look once it is ready. Without this check that would never stop.
			if (!watched.has(path)) {
				const watcher = watchers.watch(path, { events: ["add", "change", "unlink"] }, look);
				watched.set(path, watcher);
				// Changes until then weren't reported.
				void watcher.ready.then(look);
			}
		};
		watch(sourcePath);
		void look();
		const trusted = onProjectTrustedObservable.add(look);
		// Runs when the field goes away or the path changes, as it does after a replacement. A
		// look may still be waiting then; `isShown` keeps it from storing state or adding watchers
		// that nobody would close.
		return () => {
			isShown = false;
			onProjectTrustedObservable.remove(trusted);
			for (const watcher of watched.values()) {
				watcher.close();
			}
		};
	}, [sourcePath]);
	return { exists, isTrusted, properties };
}

/** One attached script, with its switches and its properties. */
export function InspectorScriptField({ script, editor, object, onRemove }: InspectorScriptFieldProps) {
	const redraw = useRedraw();
	const folder = getScriptsFolder();
	// Empty or null without a folder. The heading's button is disabled until the file is known to
	// exist, so it never opens such a path.
	const sourcePath = folder && folder + script.key;
	const { exists, isTrusted, properties } = useScriptFile(editor, script, sourcePath);
	// Made again only for another script or newly found properties, not on each redraw.
	const rows = useMemo(() => makePropertyRows(script, properties ?? []), [script, properties]);
	// Several files dropped at once replace nothing, since it would be unclear which one to take.
	const { isOver, handlers } = useDropZone(assetsDragType, (path, all) => all.length === 1 && replaceScript(object, script, path), {
		onlyOwn: true,
	});
	// Compared with false on purpose: null means that the file wasn't looked at yet, and "(Not
	// found)" would flash up.
	const isMissing = exists === false;
	// For an object of the running game, dropping, removing and all fields are turned off. Opening
	// the file and copying its name still work.
	const isFixed = isOfGame(object);
	const isSearching = useIsSearching();
	const isFound = useIsFound(script.key);

	const copyName = async () => {
		// Awaited first, so that a failed copy isn't announced as a success.
		await navigator.clipboard.writeText(script.key);
		toast.success("Name copied to clipboard.");
	};
	const toggleDebugOnly = () => {
		script.debugOnly = !script.debugOnly;
		// The flag is written directly rather than through a field, so the edit has to be noted
		// here. The redraw is needed because React doesn't see a change inside `script`.
		noteOtherEdit({ isShown: true, object });
		redraw();
	};
	return (
		<fieldset
			aria-label={script.key}
			className={`flex w-full min-w-0 flex-col gap-1 rounded-md p-1.5 ${isOver ? "bg-selection outline-1 outline-ring" : "bg-muted/50"} ${isSearching && !isFound ? hiddenWithoutFields : ""}`}
			{...(isFixed ? {} : handlers)}
		>
			<div className="flex items-center gap-1" data-heading={isFound ? undefined : ""}>
				<FileCode2 className={`size-4 shrink-0 ${script.enabled ? "" : "opacity-40"}`} />
				<button
					type="button"
					data-grip
					title={script.key}
					disabled={!exists}
					className={`min-w-0 flex-1 truncate text-left font-semibold ${exists ? "hover:underline" : ""} ${isMissing ? "text-danger" : ""}`}
					onClick={() => openInCodeEditor(editor, sourcePath!)}
				>
					{script.key} {isMissing && "(Not found)"}
				</button>
				<Button variant="ghost" size="icon" className="size-6" aria-label="Copy name" disabled={!exists} onClick={copyName}>
					<Copy className="size-3.5" />
				</Button>
				<Button
					variant={script.debugOnly ? "secondary" : "ghost"}
					size="icon"
					className="size-6"
					title="Only while debugging: exported games leave it out"
					aria-label="Debug only"
					aria-pressed={script.debugOnly ?? false}
					disabled={!exists || isFixed}
					onClick={toggleDebugOnly}
				>
					<Bug className="size-3.5" />
				</Button>
				<Button
					variant="ghost"
					size="icon"
					className="size-6"
					title="Remove"
					aria-label={`Remove ${script.key}`}
					disabled={isFixed}
					onClick={removeOne(onRemove)}
				>
					<Trash2 className="size-3.5" />
				</Button>
			</div>
			{/* If a search finds the name of a script, all its fields are shown. */}
			<div data-fields inert={isFixed} className={`flex flex-col gap-1 empty:hidden ${isFixed ? "opacity-50" : ""}`}>
				<IsSearched value={isSearching && !isFound}>
					<EditorInspectorSwitchField label="Enabled" object={script} property="enabled" settle={redraw} />
					<Rows rows={rows} object={script} editor={editor} />
				</IsSearched>
				{exists && !isTrusted && !isSearching && (
					<Button variant="secondary" onClick={() => void askForTrust(getProjectFolder())}>
						Trust the project to see the properties
					</Button>
				)}
			</div>
		</fieldset>
	);
}
