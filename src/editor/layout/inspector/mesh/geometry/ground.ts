import { files, images } from "desktop-shell/page";
import {
	Color3,
	CreateGroundFromHeightMapVertexData,
	CreateGroundVertexData,
	type GroundMesh,
	type Mesh,
	type PlainRecord,
	type VertexData,
} from "korvale";
import { followNewShapes, noteNewShape } from "../../../../../kinds/mesh/new-shapes.ts";
import { shareShape } from "../../../../../kinds/mesh/shapes.ts";
import { getAssetName, getAssetPath } from "../../../../../tools/project-configuration.ts";
import { toast } from "../../../../../ui/toaster.tsx";
import type { EditorWindow } from "../../../../editor-window.ts";
import { runEdit } from "../../../../edits/edit.ts";
import { tellFailure } from "../../../../tell-failure.ts";
import { smoothGroundGeometry } from "./build-ground.ts";

// Grounds are either flat, or have hills from an image of the project, their height map.

interface HeightMap {
	/** The path in the ground's metadata. */
	name: string;
	/** Used to check whether the file has changed. */
	stamp: string;
	width: number;
	height: number;
	pixels: ArrayLike<number>;
}

/** The last image of each ground, so that it isn't read again while a value is dragged. */
const known = new WeakMap<Mesh, HeightMap>();
/** Grounds whose image is still loading. They are built with the values at the time when it has loaded. */
const waiting = new WeakSet<Mesh>();

/** Height maps that couldn't be read. Each step of a drag would tell it again. */
const missing = new WeakMap<Mesh, string>();

const getName = (ground: Mesh): string | null => ground.metadata?.["heightMapTexturePath"] || null;

async function readStamp(path: string): Promise<string> {
	const facts = await files.stat(path);
	return facts ? `${facts.size} ${facts.modified}` : "";
}

async function readHeightMap(name: string): Promise<HeightMap> {
	const path = getAssetPath(name);
	if (!path) {
		throw new Error("no project is open");
	}
	const stamp = await readStamp(path);
	const { data, width, height, isDeep } = await images.raw(path, { channels: 4, keepsDepth: true });
	// With 256 heights, the plains of a landscape would become terraces.
	const pixels = isDeep ? Float32Array.from(new Uint16Array(data.slice().buffer), (value) => value / 257) : data;
	return { name, stamp, width, height, pixels };
}

const describeFailure = (name: string) => `The height map "${name}" can't be read: `;

/** Builds the ground from its metadata, at once or as soon as its image is there. */
export function rebuildGround(editor: EditorWindow, ground: Mesh): void {
	const name = getName(ground);
	const map = known.get(ground);
	if (!name || map?.name === name) {
		build(ground, name ? map! : null); // of that name
	} else if (!waiting.has(ground) && missing.get(ground) !== name) {
		waiting.add(ground);
		void readAndRebuild(editor, ground, name);
	}
}

async function readAndRebuild(editor: EditorWindow, ground: Mesh, name: string) {
	let hasFailed = false;
	try {
		known.set(ground, await readHeightMap(name));
	} catch (error) {
		hasFailed = true;
		missing.set(ground, name);
		tellFailure(editor, error, describeFailure(name));
	} finally {
		waiting.delete(ground);
	}
	// By now, another height map or none may be selected.
	if (!ground.isDisposed() && (!hasFailed || getName(ground) !== name)) {
		rebuildGround(editor, ground);
		followNewShapes();
	}
}

/** Hills need a minimum number of subdivisions. */
const minRows = 32;
const hasTooFewRows = (record: PlainRecord) => Math.floor(record["subdivisions"]) <= 1;

/** Sets this minimum for good, and reports it. Not while a number is being typed: 128 begins with 1. */
export function correctSubdivisions(editor: EditorWindow, ground: Mesh): void {
	const record = ground.metadata!; // a ground has such
	if (getName(ground) && hasTooFewRows(record)) {
		record["subdivisions"] = minRows;
		shareShape(ground);
		toast.warning("Subdivisions set to 32. See console for more information.", { id: "subdivisions" });
		editor.layout.console.warn(`Ground's subdivisions were less or equal to 1. Subdivisions set to 32 for mesh "${ground.name}"`);
	}
}

function build(ground: Mesh, map: HeightMap | null) {
	const record = ground.metadata!; // the values come from there
	if (!ground.geometry) {
		return;
	}
	const { width, height } = record;
	const subdivisions = map && hasTooFewRows(record) ? minRows : Math.floor(record["subdivisions"]);
	const data = map ? buildHills(ground, map, record, subdivisions) : CreateGroundVertexData({ width, height, subdivisions });
	data.applyToGeometry(ground.geometry);
	noteNewShape(ground.geometry.meshes);
}

function buildHills(ground: Mesh, map: HeightMap, record: PlainRecord, subdivisions: number): VertexData {
	const { width, height, alphaFilter = 0, minHeight = 0, maxHeight = 150, colorFilter, smoothFactor = 0 } = record;
	const data = CreateGroundFromHeightMapVertexData({
		width,
		height,
		subdivisions,
		alphaFilter,
		minHeight,
		maxHeight,
		colorFilter: Color3.FromArray(colorFilter ?? [1, 1, 1]),
		buffer: map.pixels,
		bufferWidth: map.width,
		bufferHeight: map.height,
	});
	smoothGroundGeometry({
		ground: ground as GroundMesh, // only asked for arrays that are not given
		subdivisions,
		smoothFactor,
		positions: data.positions!,
		normals: data.normals!,
		indices: data.indices!,
	});
	return data;
}

/** Checks whether the image has changed since the ground was built; if so, the next build reads it again. */
export async function checkHeightMap(ground: Mesh): Promise<void> {
	missing.delete(ground);
	const map = known.get(ground);
	const path = map && getAssetPath(map.name);
	if (path && (await readStamp(path)) !== map.stamp && known.get(ground) === map) {
		known.delete(ground);
	}
}

/** Defaults for values that older scenes don't have. */
const usualHills = { minHeight: 0, maxHeight: 150, smoothFactor: 0, alphaFilter: 0, colorFilter: [1, 1, 1] };

function setHeightMap(editor: EditorWindow, ground: Mesh, name: string | null) {
	const before = { ...ground.metadata };
	const missing = Object.entries(usualHills).filter(([key]) => before[key] == null);
	const write = (values: PlainRecord) => () => {
		if (!ground.isDisposed()) {
			Object.assign(ground.metadata!, values); // a ground has such
			shareShape(ground);
			rebuildGround(editor, ground);
			correctSubdivisions(editor, ground);
		}
	};
	const after = { ...Object.fromEntries(missing), heightMapTexturePath: name };
	const former = Object.fromEntries(Object.keys(after).map((key) => [key, before[key]]));
	runEdit({ objects: [ground], kept: [after, former], redo: write(after), undo: write(former) });
}

export const removeHeightMap = (editor: EditorWindow, ground: Mesh): void => setHeightMap(editor, ground, null);

/** The last image that was dropped on a ground, while it loads. */
const dropped = new WeakMap<Mesh, string>();

/** Shapes a ground by an image. If that can't be read, nothing changes. */
export async function applyHeightMap(editor: EditorWindow, ground: Mesh, path: string): Promise<void> {
	const name = getAssetName(path);
	dropped.set(ground, name);
	try {
		const map = await readHeightMap(name);
		if (dropped.get(ground) === name && !ground.isDisposed() && getAssetPath(name) === path) {
			known.set(ground, map);
			setHeightMap(editor, ground, name);
		}
	} catch (error) {
		tellFailure(editor, error, describeFailure(name));
	}
}
