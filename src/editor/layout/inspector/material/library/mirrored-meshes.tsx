/*
 * Shows a searchable list of meshes with a switch each, which puts the mesh into the water's
 * render list or takes it out. The render list itself is the state: each drawing reads it anew,
 * and a switch changes it, notes the edit and asks for a redraw. Only the rows near the visible
 * part are drawn, so long scenes stay quick.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import type { AbstractMesh } from "korvale";
import type { WaterMaterial } from "korvale-materials";
import { useRef, useState } from "react";
import { getFullName, listShown } from "../../../../../tools/scene/contents.ts";
import { isOverlay } from "../../../../../tools/scene/overlay.ts";
import { noteOtherEdit } from "../../../../../tools/undoredo.ts";
import { SearchField } from "../../../../../ui/search-field.tsx";
import { Switch } from "../../../../../ui/switch.tsx";
import { useRedraw } from "../../../../../ui/use-redraw.ts";
import { useMaterialOwner } from "../material-owner.ts";

/**
 * Used both for the virtualizer's estimate and for the height of a drawn row; if the two differed,
 * rows would overlap or leave gaps.
 */
const rowHeight = 24;

/** The meshes that the water mirrors. It can't mirror a mesh that uses this material. */
export function MirroredMeshes({ object: water }: { object: WaterMaterial }) {
	const owner = useMaterialOwner();
	const [search, setSearch] = useState("");
	const redraw = useRedraw();
	const list = useRef<HTMLDivElement>(null);
	const text = search.toLowerCase();
	// Without an owner, as for the parts of a multi-material, the first condition leaves out no
	// mesh. An empty search matches every name.
	const meshes = listShown(water.getScene(), "meshes").filter(
		(mesh) => mesh !== owner && !isOverlay(mesh) && mesh.name.toLowerCase().includes(text),
	);
	const virtualizer = useVirtualizer({
		count: meshes.length,
		getScrollElement: () => list.current,
		estimateSize: () => rowHeight,
		overscan: 4,
	});
	const switchMesh = (mesh: AbstractMesh, isMirrored: boolean) => {
		if (isMirrored) {
			water.addToRenderList(mesh);
		} else {
			water.removeFromRenderList(mesh);
		}
		// The render list changes through a method and not through a property row, so the edit
		// must be noted here.
		noteOtherEdit({ isShown: true, object: water });
		// React doesn't see a change in the render list; without this the switch would keep its
		// old position.
		redraw();
	};
	// Without a reflection texture the set is empty and every switch is off.
	const mirrored = new Set(water.reflectionTexture?.renderList);
	return (
		<>
			<SearchField label="Search mirrored meshes" value={search} onChange={setSearch} />
			<div ref={list} className="max-h-60 overflow-y-auto">
				<div className="relative" style={{ height: virtualizer.getTotalSize() }}>
					{virtualizer.getVirtualItems().map(({ index, start }) => {
						const mesh = meshes[index]!; // as many as counted
						const name = getFullName(mesh) || "Unnamed Node";
						return (
							<label
								key={mesh.uniqueId}
								className="absolute flex w-full items-center gap-2 px-1"
								style={{ height: rowHeight, transform: `translateY(${start}px)` }}
							>
								<Switch
									aria-label={`Reflect ${name}`}
									checked={mirrored.has(mesh)}
									onCheckedChange={(isMirrored) => switchMesh(mesh, isMirrored)}
								/>
								<span className="truncate">{name}</span>
							</label>
						);
					})}
				</div>
			</div>
		</>
	);
}
