/*
 * Shows the material of the graph on a ball, a box or a plane in a scene of its own. `followGraph`
 * gets two ways to update it: `build` reads the whole graph into one lasting `NodeMaterial` and
 * compiles it, and `setValues` only copies values into the blocks that are there. If compiling
 * fails, the last record that did compile is read again and the error is passed on. The three
 * meshes share the material, so another shape only changes which one is visible.
 */
import {
	ArcRotateCamera,
	HDRCubeTexture,
	type Mesh,
	MeshBuilder,
	NodeMaterial,
	type NodeMaterialBlock,
	type PlainRecord,
	type Scene,
	Vector3,
} from "korvale";
import { useMemo, useState } from "react";
import { SceneView } from "../../../assets/viewers/scene-view.tsx";
import { lightAssetScene } from "../../../loader/thumbnails/asset-scene.ts";
import { Button } from "../../../ui/button.tsx";
import { followGraph } from "../graph/follow.ts";
import type { Graph } from "../graph/graph.ts";

/** As large as new meshes in scenes, so that a graph that uses positions looks the same. */
const shapes = {
	Ball: (scene: Scene) => MeshBuilder.CreateSphere("Ball", { diameter: 100, segments: 48 }, scene),
	Box: (scene: Scene) => MeshBuilder.CreateBox("Box", { size: 75 }, scene),
	Plane: (scene: Scene) => MeshBuilder.CreateGround("Plane", { width: 100, height: 100, subdivisions: 32 }, scene),
};

type ShapeName = keyof typeof shapes;

/** An environment with a plain sky, a dark ground and a bright window: enough to make metal and glass recognisable. */
function makeEnvironment(scene: Scene): HDRCubeTexture {
	const [width, height] = [64, 32];
	const header = `#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y ${height} +X ${width}\n`;
	const pixels = new Uint8Array(width * height * 4);
	for (let pixel = 0; pixel < width * height; pixel++) {
		const [x, y] = [pixel % width, Math.floor(pixel / width)];
		// In this format the fourth byte is an exponent for the other three: with 128, a colour of
		// 150 means 150 / 256, about 0.6. With 131 it counts eight times as much, so the window
		// reaches 7.5 and outshines the sky.
		const isWindow = x > 10 && x < 22 && y > 5 && y < 12;
		const sky = 150 - y * 5;
		pixels.set(isWindow ? [240, 235, 225, 131] : y < height / 2 ? [sky, sky + 8, sky + 20, 128] : [60, 55, 50, 127], pixel * 4);
	}
	// The texture loads from this address later, so it is only revoked together with the scene.
	const url = URL.createObjectURL(new Blob([header, pixels]));
	scene.onDisposeObservable.addOnce(() => URL.revokeObjectURL(url));
	return new HDRCubeTexture(url, scene, 64);
}

export function MaterialPreview({ graph, rootUrl }: { graph: Graph<NodeMaterialBlock>; rootUrl: string }) {
	const [shape, setShape] = useState<ShapeName>("Ball");
	// An object that stays the same, not state: `fill` puts the meshes in, and the shape buttons
	// read them, without a render in between.
	const shown = useMemo(() => ({ meshes: [] as Mesh[] }), []);
	const fill = useMemo(
		() => (scene: Scene) => {
			new ArcRotateCamera("camera", -1.2, 1.1, 200, Vector3.Zero(), scene).attachControl(true);
			lightAssetScene(scene, null, "");
			scene.environmentTexture = makeEnvironment(scene);
			const material = new NodeMaterial("preview", scene);
			shown.meshes = Object.values(shapes).map((make) => make(scene));
			for (const [index, mesh] of shown.meshes.entries()) {
				mesh.material = material;
				mesh.isVisible = index === 0;
			}
			// The material has blocks of its own, parsed from the record, so they are matched by
			// `id`. Blocks that aren't attached there are skipped, and so are those whose type has
			// changed since, because their value wouldn't fit.
			const setValues = () => {
				const shown = new Map(material.attachedBlocks.map((block) => [block.id, block]));
				for (const { id, value, type } of graph.blocks) {
					const block = shown.get(id);
					if (block?.type === type) {
						block.value = value;
					}
				}
			};
			// The textures are listed before parsing, as the material forgets them afterwards.
			// Those it no longer has are disposed, or they would pile up with each build.
			const readGraph = (record: PlainRecord) => {
				const former = material.getActiveTextures();
				material.parseSerializedObject(record, rootUrl);
				material.build();
				for (const texture of former.filter((texture) => !material.hasTexture(texture))) {
					texture.dispose();
				}
			};
			let lastGood: PlainRecord | null = null;
			const build = async (isLate: () => boolean) => {
				const record = graph.collect();
				readGraph(record);
				try {
					await material.forceCompilationAsync(shown.meshes[0]!); // one of each shape
					// Set only after compiling, so a record that fails never becomes the one to
					// return to.
					lastGood = record;
					return material.risk;
				} catch (error) {
					// A late build must not put its old record over a newer one. Before the first
					// success there is nothing to return to.
					if (lastGood && !isLate()) {
						readGraph(lastGood);
					}
					throw error;
				}
			};
			// `followGraph` returns the function that ends it, so the graph isn't followed beyond
			// the life of the scene.
			scene.onDisposeObservable.addOnce(followGraph(graph, build, setValues));
		},
		[graph, rootUrl, shown],
	);
	return (
		<div className="relative size-full">
			<SceneView fill={fill} />
			<div role="toolbar" aria-label="Shape" className="absolute bottom-1 left-1 flex gap-1">
				{(Object.keys(shapes) as ShapeName[]).map((name) => (
					<Button
						key={name}
						size="sm"
						variant={name === shape ? "secondary" : "ghost"}
						aria-pressed={name === shape}
						onClick={() => {
							for (const mesh of shown.meshes) {
								mesh.isVisible = mesh.name === name;
							}
							setShape(name);
						}}
					>
						{name}
					</Button>
				))}
			</div>
		</div>
	);
}
