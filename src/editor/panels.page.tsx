/*
 * Puts single parts of the editor's panels on an otherwise empty page, so that a test can use them
 * by hand. Most parts share one editor, scene and selection, created when the module loads. A test
 * names a part to show, which builds it from the table of parts and draws it; the other exports
 * then change the scene, reach into the drawn part or report state back. Those that go through a
 * ref, such as log and inspect, work only while their part is shown.
 */
import { AnimationGroup, type Mesh, MeshBuilder, SoundState, Texture, TransformNode } from "korvale";
import { type CinematicTrack, getPlacedSound } from "korvale-editor-tools";
import { AdvancedDynamicTexture, Control } from "korvale-gui";
import { createRef, type ReactNode } from "react";
import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import "../ui/theme.css";
import { createSelectingEditor } from "../../tests/support/selecting-editor.ts";
import { SoundNode } from "../kinds/sound/sound-node.ts";
import { createTile, SpriteMapNode } from "../kinds/sprites/sprite-map-node.ts";
import { getObjectKey } from "../ui/object-key.ts";
import { Rows } from "./fields/rows.tsx";
import { openRenderDialog } from "./layout/cinematic/render/dialog.tsx";
import { CinematicSession } from "./layout/cinematic/session.ts";
import { TrackControls } from "./layout/cinematic/track-controls.tsx";
import { EditorConsole } from "./layout/console/console.tsx";
import { startDrag } from "./layout/graph/label.tsx";
import { positionRow } from "./layout/inspector/common-rows.ts";
import { EditorInspector } from "./layout/inspector/inspector.tsx";
import { MaterialSlot } from "./layout/inspector/material-slot.tsx";
import { EditorSceneAnimationGroupsInspector } from "./layout/inspector/scene/animation-groups/animation-groups.tsx";
import { makePropertyRows } from "./layout/inspector/script/property-rows.tsx";
import type { ScriptAttachment } from "./layout/inspector/script/tools.ts";
import { SelectionNotice } from "./layout/inspector/selection-notice.tsx";
import { SoundFile } from "./layout/inspector/sound/sound-file.tsx";
import { Tiles } from "./layout/inspector/sprites/tiles.tsx";
import type { Editor } from "./main.tsx";
import { Design } from "./windows/ge/design.ts";
import { Outline } from "./windows/ge/outline.tsx";

// Single parts of panels, to be used as by hand.

const { editor: window, scene, select } = createSelectingEditor();
const editor = window as Editor; // what these parts use of it
/**
 * Shared by all parts, so a change that one test makes to them is seen by the next.
 */
const [box, ball] = [MeshBuilder.CreateBox("Box", {}, scene), MeshBuilder.CreateSphere("Ball", {}, scene)];

async function makeTiles(): Promise<ReactNode> {
	// Both tiles use the same piece of the picture, as only their names and order count here.
	const frame = { x: 0, y: 0, w: 8, h: 8 };
	const map = new SpriteMapNode("Meadow", scene);
	const atlas = { frames: { grass: { frame }, stone: { frame } }, meta: { image: "map.png" } };
	// A texture without an address has nothing to load.
	await map.buildFromAbsolutePath("/project/assets/map.json", atlas, new Texture(null, scene), undefined, "/project/");
	map.tiles = ["Grass", "Stone"].map(createTile);
	return <Rows rows={[{ kind: "component", component: Tiles }]} object={map} editor={editor} />;
}

function makeSound(): ReactNode {
	const node = new SoundNode("Wind", scene);
	Object.defineProperty(node, "sound", { value: { state: SoundState.Stopped, dispose() {} } }); // as if its file had loaded
	return <SoundFile editor={editor} object={node} />;
}

/** As a script of the box has it. */
export const runInScript = (code: string): unknown => new Function("getPlacedSound", code).call({ node: box }, getPlacedSound);

export const addGroup = (name: string): void => void new AnimationGroup(name, scene);

function makeTracks(): ReactNode {
	const session = new CinematicSession(editor);
	// Adds the two graph methods that dragging a track's icon needs; selecting a node goes to the
	// shared selection, where listSelected finds it.
	Object.assign(editor.layout.graph, {
		startDrag: (nodeData: never, id: string, event: never) => startDrag(editor, { nodeData, id }, event),
		setSelectedNode: (node: unknown) => select(node),
	});
	// Something other than the track's object has to be selected, or a drag that took the
	// selection along would go unnoticed.
	select(ball);
	// The first track animates a property of the box, the second plays animation groups and so has
	// the list to choose from.
	const tracks = [{ node: box, propertyPath: "position.x" }, { animationGroups: [] }] as unknown as CinematicTrack[]; // what these rows show
	return tracks.map((track) => <TrackControls key={getObjectKey(track)} session={session} track={track} isSelected />);
}

/** The scene as somebody has it who looks for a lamp in the dark. */
export function openFilmDialog(): void {
	// An editor and scene of its own: switching off lights and shadows in the shared scene would
	// change the other parts.
	const { editor, scene } = createSelectingEditor();
	scene.lightsEnabled = scene.shadowsEnabled = false;
	AdvancedDynamicTexture.CreateFullscreenUI("Captions", true, scene).layer.isEnabled = false;
	const session = new CinematicSession(editor as Editor);
	const keyFrameAnimations = [{ type: "key", frame: 10, value: 1 } as const];
	session.cinematic.tracks.push({ node: box, propertyPath: "position.x", keyFrameAnimations });
	openRenderDialog(session, "720p");
}

export const listSelected = (): string[] => editor.layout.graph.getSelectedNodes().map(({ nodeData }) => (nodeData as Mesh).name);

/**
 * Made once for the page: after title has moved into column, it stays there even if the menu is
 * shown again.
 */
const design = new Design();
const column = design.root.add(Control.Parse({ className: "Column", name: "Column", width: 200, height: 200 }));
const title = design.root.add(Control.Parse({ className: "Text", name: "Title", text: "Title" }));
export const isTitleMoved = (): boolean => title.parent === column;

function makeMenu(): ReactNode {
	// The outline's drop moves what is selected in the design, so title has to be selected first.
	design.select([title]);
	return <Outline design={design} />;
}

const messages = createRef<EditorConsole>();
export const log = (text: string): void => messages.current!.log(text);

const inspector = createRef<EditorInspector>();
/**
 * The two plain objects carry only the flag by which the inspector tells their kind.
 */
const inspected = { box, file: { isFileInspectorObject: true }, "asset of the marketplace": { isMarketplaceAssetInspectorObject: true } };
export const inspect = (name: keyof typeof inspected): void => inspector.current!.setState({ editedObject: inspected[name] });

function makeScript(): ReactNode {
	const script: ScriptAttachment = { _id: "door", key: "door.ts", enabled: true, debugOnly: false };
	// One property of type entity, limited to animation groups, is enough to get the list with its
	// None entry.
	const rows = makePropertyRows(script, [{ propertyKey: "opening", configuration: { type: "entity", entityType: "animationGroup" } }]);
	return <Rows rows={rows} object={script} editor={editor} />;
}

/** Imported models count metres. */
const model = new TransformNode("Model", scene);
// One unit inside the model is 100 units of the scene, so a child's position has to change in
// steps of 0.01 to move by one unit of the scene.
model.scaling.set(100, 100, 100);
const wheel = MeshBuilder.CreateBox("Wheel", {}, scene);
wheel.parent = model;

const parts = {
	tiles: makeTiles,
	groups: () => <EditorSceneAnimationGroupsInspector object={scene} />,
	"material slot": () => <MaterialSlot editor={editor} object={box} />,
	tracks: makeTracks,
	sound: makeSound,
	menu: makeMenu,
	script: makeScript,
	// The fixed height makes the console overflow after a few lines, without which it would have
	// nothing to scroll.
	console: () => (
		<div style={{ height: 150 }}>
			<EditorConsole ref={messages} editor={editor} />
		</div>
	),
	"place of a model": () => <Rows rows={[positionRow]} object={model} editor={editor} />,
	"place of its wheel": () => <Rows rows={[positionRow]} object={wheel} editor={editor} />,
	inspector: () => <EditorInspector ref={inspector} editor={editor} />,
	"notice for an object"() {
		// Box comes last and is also the inspected object, so the notice names it as the one that
		// fields and gizmo change.
		select(ball, box);
		return <SelectionNotice editor={editor} object={box} />;
	},
	"notice for a file"() {
		// The selection is the same as for the object, so an empty notice can only be due to the
		// file.
		select(ball, box);
		return <SelectionNotice editor={editor} object={{ isFileInspectorObject: true }} />;
	},
};

/**
 * Kept between calls, since React expects a container to get a single root.
 */
let root: Root | undefined;

/**
 * Draws one part in place of the former one, and resolves when it is on the page. Parts may be
 * built asynchronously, as the tiles are; awaiting the others does no harm.
 */
export async function show(name: keyof typeof parts): Promise<void> {
	const part = await parts[name]();
	root ??= createRoot(document.getElementById("root")!);
	// Drawing synchronously means that refs are set when show returns, so a test can call log or
	// inspect right after it. The key discards the former part with its state when the name
	// changes; showing the same name again updates the part instead.
	flushSync(() => root!.render(<main key={name}>{part}</main>));
}
