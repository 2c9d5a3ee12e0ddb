import { Geometry, type LevelOfDetail, Matrix, type Mesh, Quaternion, Tools, Vector3, VertexData } from "korvale";
import { isMesh, isNode } from "../../tools/guards/nodes.ts";
import { getForm, hasForm, nameForms } from "../../tools/node/models.ts";
import { applyNodeParentingConfiguration, getNodeParentingConfiguration } from "../../tools/node/parenting.ts";
import type { EditorWindow } from "../editor-window.ts";
import { assignMaterial } from "./assign-material.ts";
import { showDropHint } from "./drop-hint.ts";
import { runEdit } from "./edit.ts";
import { rememberOrder } from "./scene-order.ts";
import { selectObject } from "./select-object.ts";
import { leaveLocked } from "./uppermost.ts";

// The coarser meshes that are drawn in a mesh's place from certain distances on, the farthest first.

const usualDistance = 1000;

const copyLevels = (mesh: Mesh): LevelOfDetail[] => mesh.getLODLevels().map((level) => ({ ...level }));

function setLevels(mesh: Mesh, levels: readonly LevelOfDetail[]): void {
	for (const level of copyLevels(mesh)) {
		mesh.removeLODLevel(level.mesh);
		if (level.mesh && !levels.some((other) => other.mesh === level.mesh)) {
			// On its own again, it stays where it was drawn.
			applyNodeParentingConfiguration(level.mesh, getNodeParentingConfiguration(mesh));
		}
	}
	for (const level of levels) {
		if (!level.mesh?.isDisposed()) {
			mesh.addLODLevel(level.distanceOrScreenCoverage, level.mesh);
		}
	}
}

/** The distance between levels, which is also where the first one begins. */
const getLinearDistance = (mesh: Mesh): number => mesh.getLODLevels().at(-1)?.distanceOrScreenCoverage ?? usualDistance;

/** The levels as they are ordered, the nearest at `distance`, the next at twice that, and so on. */
const spread = (levels: readonly LevelOfDetail[], distance: number): LevelOfDetail[] =>
	levels.map((level, index) => ({ ...level, distanceOrScreenCoverage: distance * (levels.length - index) }));

/** The finest level is the nearest. The distance beyond which nothing is drawn stays the farthest. */
function sortLevels(levels: readonly LevelOfDetail[]): LevelOfDetail[] {
	const detail = ({ mesh }: LevelOfDetail) => (mesh ? mesh.getTotalIndices() : -1);
	return levels.toSorted((one, other) => detail(one) - detail(other));
}

function editLevels(mesh: Mesh, levels: readonly LevelOfDetail[]) {
	const before = copyLevels(mesh);
	const places = before.flatMap(({ mesh: level }) => (level ? [{ level, place: getNodeParentingConfiguration(level) }] : []));
	runEdit({
		objects: [mesh],
		redo: () => setLevels(mesh, levels),
		undo: () => {
			setLevels(mesh, before);
			// Below the parent of the mesh, a level would go with that one day.
			for (const { level, place } of places.filter(({ level }) => !level.isDisposed())) {
				applyNodeParentingConfiguration(level, place);
			}
		},
	});
}

export const removeAllLevels = (mesh: Mesh): void => editLevels(mesh, []);

export function removeLevel(mesh: Mesh, level: Mesh | null): void {
	const rest = copyLevels(mesh).filter((other) => other.mesh !== level);
	editLevels(mesh, spread(sortLevels(rest), getLinearDistance(mesh)));
}

/**
 * What a mesh has as a level of detail, which is drawn in the space of `mesh`: the vertices of some files are in metres, those of others in
 * centimetres or millimetres.
 */
function fitUnits(level: Mesh, mesh: Mesh): Geometry | null {
	const { geometry } = level;
	const [size = 0, usualSize = 0] = [geometry, mesh.geometry].map((form) => {
		const extent = form?.extent;
		return extent ? Math.max(...[0, 1, 2].map((axis) => extent[axis + 3]! - extent[axis]!)) : 0;
	});
	const zeros = Math.round(Math.log10(usualSize / size));
	if (!geometry || !Number.isFinite(zeros) || Math.abs(zeros) < 2 || level.skeleton || level.morphTargetManager) {
		return geometry;
	}
	const scaling = 10 ** zeros;
	const data = VertexData.ExtractFromGeometry(geometry).transform(Matrix.Scaling(scaling, scaling, scaling));
	return new Geometry(Tools.RandomId(), level.getScene(), data);
}

/** Turns meshes into levels of detail: they are then drawn at the position of `mesh`. */
export function addLevels(editor: EditorWindow, mesh: Mesh): void {
	const selected = editor.layout.graph
		.getSelectedNodes()
		.map(({ nodeData }) => nodeData)
		.filter(isNode);
	const isNew = (level: Mesh) => level !== mesh && !level.isBlocked && level.getLODLevels().length === 0;
	const forms = [...new Set(selected.map(getForm))].filter(isMesh);
	if (forms.length === 0) {
		const model = selected.find((node) => !hasForm(node) && nameForms(node));
		if (model) {
			showDropHint(`"${model.name}" has several parts. Drop one of them: ${nameForms(model)}.`);
		} else {
			showDropHint("Levels of detail are meshes of their own. Drop one that isn't an instance.");
		}
		return;
	}
	const added = leaveLocked(forms.filter(isNew));
	if (added.length === 0) {
		const leveled = forms.find((form) => form !== mesh && form.getLODLevels().length > 0);
		if (leveled) {
			showDropHint(`"${leveled.name}" has levels of detail itself. Remove these first.`);
		}
		return;
	}
	const before = copyLevels(mesh);
	const transforms = added.map(getNodeParentingConfiguration);
	const materials = added.map((level) => level.material);
	const geometries = added.map((level) => ({ before: level.geometry, after: fitUnits(level, mesh) }));
	const putBack = rememberOrder(editor, added);
	const entered = added.map((level) => ({ distanceOrScreenCoverage: 0, mesh: level }));
	const after = spread(sortLevels([...before, ...entered]), getLinearDistance(mesh));
	const origin = { parent: null, position: Vector3.Zero(), rotation: Vector3.Zero(), scaling: Vector3.One() };
	runEdit({
		objects: [mesh, ...added],
		redo: () => {
			for (const [index, level] of added.entries()) {
				if (!level.isDisposed()) {
					applyNodeParentingConfiguration(level, { ...origin, rotationQuaternion: Quaternion.Identity() });
					assignMaterial(level, mesh.material);
					geometries[index]!.after?.applyToMesh(level);
				}
			}
			setLevels(mesh, after);
		},
		undo: () => {
			setLevels(mesh, before);
			putBack();
			for (const [index, level] of added.entries()) {
				if (!level.isDisposed()) {
					applyNodeParentingConfiguration(level, transforms[index]!);
					assignMaterial(level, materials[index]!);
					geometries[index]!.before?.applyToMesh(level);
				}
			}
		},
		// The dragged meshes were selected, but now have no rows in the scene tree.
		action: () => selectObject(editor, mesh),
	});
}

/** The linear distance while a field edits it. */
export class LevelSpacing {
	private _before: LevelOfDetail[] | null = null;

	constructor(readonly mesh: Mesh) {}

	get distance(): number {
		return getLinearDistance(this.mesh);
	}

	set distance(distance: number) {
		this._before ??= copyLevels(this.mesh);
		const isAsBefore = this._before.at(-1)?.distanceOrScreenCoverage === distance;
		setLevels(this.mesh, isAsBefore ? this._before : spread(this._before, distance));
	}

	/** The levels before and after the edit; null when nothing was changed. */
	finish(): [LevelOfDetail[], LevelOfDetail[]] | null {
		const { _before: before, mesh } = this;
		this._before = null;
		return before && [before, copyLevels(mesh)];
	}

	write(levels: readonly LevelOfDetail[]): void {
		setLevels(this.mesh, levels);
	}
}
