import { Color3, type Mesh, MeshBuilder, StandardMaterial, type UtilityLayer, Vector3 } from "korvale";

/** Diameter for each unit of distance from the camera. */
const sizeRatio = 0.0075;

/** A dot where two meshes meet, of the same size near and far. */
export class MagnetismMarker {
	private _sphere: Mesh | null = null;

	constructor(private readonly _layer: UtilityLayer) {}

	hide(): void {
		this._sphere?.setEnabled(false);
	}

	show(position: Vector3): void {
		this._sphere ??= this._create();
		const { camera } = this._layer;
		const size = camera ? Vector3.Distance(camera.globalPosition, position) * sizeRatio : 1;
		this._sphere.setEnabled(true);
		this._sphere.position.copyFrom(position);
		this._sphere.scaling.set(size, size, size);
	}

	private _create(): Mesh {
		const scene = this._layer.utilityLayerScene;
		const material = new StandardMaterial("gizmoMagnetismMarkerMaterial", scene);
		material.disableLighting = true;
		material.emissiveColor = new Color3(1, 0.75, 0.1);
		const sphere = MeshBuilder.CreateSphere("gizmoMagnetismMarker", { diameter: 1, segments: 12 }, scene);
		sphere.isPickable = false;
		sphere.material = material;
		return sphere;
	}
}
