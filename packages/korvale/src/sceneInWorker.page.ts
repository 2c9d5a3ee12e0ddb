import * as korvale from "./index.ts";

const { ArcRotateCamera, MeshBuilder, NullEngine, Scene, SceneSerializer, Vector3 } = korvale;

const scene = new Scene(new NullEngine());
new ArcRotateCamera("camera", 1, 1, 10, Vector3.Zero(), scene);
const box = MeshBuilder.CreateBox("box", { size: 2 }, scene);
box.position.x = 5;
scene.render();
const record = await SceneSerializer.SerializeAsync(scene);
postMessage({
	hasDocument: "document" in globalThis,
	meshes: record.meshes.map((mesh: { name: string; position: number[] }) => [mesh.name, mesh.position]),
	cameras: record.cameras.length,
});
