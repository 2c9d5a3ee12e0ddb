import { Quaternion, type Sprite, TransformNode, type UtilityLayer, Vector3 } from "korvale";

/** Gizmos only work on nodes, so this node represents a sprite. It faces the camera as sprites do. */
export class SpriteStandIn {
	readonly node: TransformNode;
	/** Sizes and rotations are seen from the camera, positions are those in the world. */
	isFacing = false;
	/** The node is being dragged, so its values are copied to the sprite. */
	isHeld = false;
	private readonly _facing: TransformNode;
	private _sprite: Sprite | null = null;

	constructor(private readonly _layer: UtilityLayer) {
		const { utilityLayerScene } = _layer;
		this._facing = new TransformNode("sprite gizmo", utilityLayerScene);
		this._facing.rotationQuaternion = new Quaternion();
		this.node = new TransformNode("spriteGizmoTransformNode", utilityLayerScene);
		utilityLayerScene.onBeforeRenderObservable.add(() => this._follow());
	}

	get sprite(): Sprite | null {
		return this._sprite;
	}

	set sprite(sprite: Sprite | null) {
		this._sprite = sprite;
		this._follow();
	}

	private _follow(): void {
		const { _sprite: sprite, _facing: facing, node } = this;
		if (!sprite || this.isHeld) {
			return;
		}
		node.parent = this.isFacing ? facing : null;
		if (this.isFacing) {
			facing.position.copyFrom(sprite.position);
			facing.rotationQuaternion!.copyFrom(this._layer.camera?.absoluteRotation ?? Quaternion.Identity());
			node.position.copyFrom(Vector3.Zero());
		} else {
			node.position.copyFrom(sprite.position);
		}
		node.scaling.set(sprite.width, sprite.height, 1);
		node.rotation.set(0, 0, sprite.angle);
	}
}
