/*
 * Runs the tab where a material is dropped and new decals get their size and angle. The mounted
 * component owns one `DecalPainter`, kept in a ref, while React state holds just the material's
 * name for display. A dropped path goes through `load`, which gives the material to the painter
 * and records the path in the shared `decalsConfiguration`, so that a later mount or a newly
 * opened scene can load it again. The option fields write straight into that configuration and
 * then ask the painter to rebuild its decal.
 */
import { paths } from "desktop-shell/page";
import { CircleHelp, Palette } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { isAsset } from "../../../../assets/index.ts";
import { loadImportedMaterial } from "../../../../project/load/material-asset.ts";
import { listen } from "../../../../tools/listen.ts";
import { onSceneOpenedObservable } from "../../../../tools/observables.ts";
import { isDarwin } from "../../../../tools/os.ts";
import { getProjectAssetsRootUrl } from "../../../../tools/project-configuration.ts";
import { assetsDragType, useDropZone } from "../../../dragged.ts";
import { EditorInspectorNumberField } from "../../../fields/number.tsx";
import { EditorInspectorSectionField } from "../../../fields/section.tsx";
import type { Editor } from "../../../main.tsx";
import { tellFailure } from "../../../tell-failure.ts";
import { DecalPainter, decalsConfiguration } from "./painter.ts";

/** The "Decal" tab: as long as it shows, the pointer paints in the viewport instead of selecting. */
export function EditorDecalsInspector({ editor }: { editor: Editor }) {
	const painter = useRef<DecalPainter | null>(null);
	const [name, setName] = useState<string | null>(null);

	const load = async (path: string) => {
		const { scene } = editor.layout.preview;
		// Remembered before the await, to be compared with the current painter afterwards.
		const mine = painter.current;
		if (!scene || !mine) {
			return;
		}
		try {
			const material = await loadImportedMaterial(scene, path);
			// The tab may have closed or another scene opened while the file was loading. The
			// material would then belong to the wrong scene, so the result is dropped.
			if (painter.current === mine && editor.layout.preview.scene === scene) {
				mine.material = material;
				decalsConfiguration.materialPath = path;
				setName(material?.name ?? null);
				// Setting `material` draws nothing by itself; this shows the decal at once if the
				// key is already held.
				mine.refresh();
			}
		} catch (error) {
			tellFailure(editor, error);
		}
	};

	// biome-ignore lint/correctness/useExhaustiveDependencies: one painter for the life of the tab
	useEffect(() => {
		const mine = new DecalPainter(editor);
		painter.current = mine;
		// Each scene has its own material of a file, and each project its own files.
		const choose = () => {
			const { materialPath: path } = decalsConfiguration;
			// Cleared before the new load starts: the painter makes no decal without a material,
			// so the one of the previous scene can't be used meanwhile.
			mine.material = null;
			setName(null);
			if (path && paths.isInside(getProjectAssetsRootUrl() ?? "", path)) {
				void load(path);
			}
		};
		choose();
		const stop = listen(onSceneOpenedObservable, choose);
		return () => {
			stop();
			// With the ref cleared, a load that is still pending fails its comparison and leaves
			// the ended painter alone.
			painter.current = null;
			mine.end();
		};
	}, [editor]);

	// Other kinds of asset share this drag type, so the kind is checked on drop.
	const zone = useDropZone(assetsDragType, (path) => isAsset(path, "material") && load(path));
	const refresh = () => painter.current?.refresh();
	const Icon = name === null ? CircleHelp : Palette;
	return (
		<div className="flex flex-col gap-2">
			<fieldset
				aria-label="Decal material"
				className={`flex items-center gap-3 rounded-lg border p-2 ${zone.isOver ? "border-ring bg-selection" : "bg-card"}`}
				{...zone.handlers}
			>
				<span className="grid size-20 shrink-0 place-content-center field">
					<Icon className="size-10 text-muted-foreground" />
				</span>
				<span className="flex min-w-0 flex-col gap-1">
					<b className="truncate">{name ?? "No material set"}</b>
					{name === null ? (
						<span className="text-muted-foreground">Drag and drop a material asset here.</span>
					) : (
						<span className="animate-in fade-in text-muted-foreground">
							{isDarwin() ? "Cmd" : "Ctrl"} + Click in the preview panel to place the decal.
						</span>
					)}
				</span>
			</fieldset>
			{name !== null && (
				<EditorInspectorSectionField title="Options">
					<EditorInspectorNumberField label="Width" object={decalsConfiguration} property="size.x" step={1} noUndoRedo onChange={refresh} />
					<EditorInspectorNumberField
						label="Height"
						object={decalsConfiguration}
						property="size.y"
						step={1}
						noUndoRedo
						onChange={refresh}
					/>
					<EditorInspectorNumberField
						label="Angle"
						object={decalsConfiguration}
						property="angle"
						step={0.1}
						asDegrees
						noUndoRedo
						onChange={refresh}
					/>
				</EditorInspectorSectionField>
			)}
		</div>
	);
}
