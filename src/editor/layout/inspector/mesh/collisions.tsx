import type { AbstractMesh } from "korvale";
import { Box, Circle, type LucideIcon, Pill, Waypoints } from "lucide-react";
import { useEffect, useState } from "react";
import { getCollisionMeshFor } from "../../../../kinds/mesh/collision.ts";
import { CollisionMesh, type CollisionMeshType } from "../../../../kinds/mesh/collision-mesh.ts";
import { isInstancedMesh, isMesh } from "../../../../tools/guards/nodes.ts";
import { setFaded } from "../../../../tools/mesh/faded-meshes.ts";
import { noteOtherEdit } from "../../../../tools/undoredo.ts";
import { Button } from "../../../../ui/button.tsx";
import { useRedraw } from "../../../../ui/use-redraw.ts";
import type { Row } from "../../../fields/row-kinds.ts";
import { Searched } from "../../../fields/search.ts";
import { EditorInspectorSectionField } from "../../../fields/section.tsx";
import { EditorInspectorSwitchField } from "../../../fields/switch.tsx";

const shapes: [type: CollisionMeshType, text: string, icon: LucideIcon][] = [
	["cube", "Cube", Box],
	["sphere", "Sphere", Circle],
	["capsule", "Capsule", Pill],
	["lod", "Lod", Waypoints],
];

/** Instances and levels of detail have the same collision settings as their mesh. */
function getCollidingMesh(object: AbstractMesh): AbstractMesh {
	const master = (isMesh(object) && object._masterMesh) || object;
	return isInstancedMesh(master) ? master.sourceMesh : master;
}

/** The collision shape of a mesh. It is shown through the mesh, which is faded for that time. */
class Collider {
	isBeingMade = false;
	/** Whether the pointer is over the choices. */
	private _isPointedAt = false;

	constructor(
		private readonly _mesh: AbstractMesh,
		private readonly _redraw: () => void,
	) {}

	private get _shape(): CollisionMesh | undefined {
		return getCollisionMeshFor(this._mesh);
	}

	get type(): CollisionMeshType {
		return this._shape?.type ?? "none";
	}

	pointAt(isPointedAt: boolean): void {
		this._isPointedAt = isPointedAt;
		this._show(isPointedAt);
	}

	private _show(isShown: boolean) {
		setFaded(this._mesh, isShown);
		for (const shape of this._shape ? [this._shape, ...this._shape.instances] : []) {
			shape.isVisible = isShown;
		}
	}

	/** Choosing the present shape again removes it. */
	async choose(type: CollisionMeshType): Promise<void> {
		const isRemoval = type === this.type;
		this.remove();
		if (isRemoval) {
			return;
		}
		const mesh = this._mesh;
		const shape = new CollisionMesh(`${mesh.name} Collider`, mesh.getScene(), mesh);
		shape.isVisible = false;
		this.isBeingMade = true;
		this._redraw();
		try {
			await shape.setType(type, mesh);
		} finally {
			this.isBeingMade = false;
			// The pointer may have left, or the inspector may be closed.
			this._show(this._isPointedAt);
			this._tell();
		}
	}

	remove(): void {
		this._show(false);
		// The material is that of all colliders.
		this._shape?.dispose(false, false);
		this._tell();
	}

	/** The scene tree has changed. The inspector isn't redrawn, since it is under the pointer. */
	private _tell() {
		noteOtherEdit({ isShown: true, object: this._mesh });
		this._redraw();
	}
}

/** Whether objects that scripts move collide with the mesh, and with which shape. */
function MeshCollisions({ object }: { object: AbstractMesh }) {
	const redraw = useRedraw();
	const mesh = getCollidingMesh(object);
	const [collider] = useState(() => new Collider(mesh, redraw));
	useEffect(() => () => collider.pointAt(false), [collider]);
	return (
		<EditorInspectorSectionField
			title="Collisions"
			tooltip="Configure collisions using the collisions system of Korvale."
			isProcessing={collider.isBeingMade}
		>
			<EditorInspectorSwitchField
				label="Check Collisions"
				object={mesh}
				property="checkCollisions"
				onChange={(isOn) => {
					if (!isOn && isMesh(mesh)) {
						collider.remove();
					}
					redraw();
				}}
			/>
			{mesh.checkCollisions && (
				<Searched label="Collider">
					<div
						className="grid grid-cols-4 gap-1"
						onPointerEnter={() => collider.pointAt(true)}
						onPointerLeave={() => collider.pointAt(false)}
					>
						{shapes.map(([type, text, Icon]) => (
							<Button
								key={type}
								variant={type === collider.type ? "default" : "secondary"}
								aria-pressed={type === collider.type}
								className="flex aspect-square h-auto flex-col"
								onClick={() => collider.choose(type)}
							>
								<Icon className="size-6" />
								{text}
							</Button>
						))}
					</div>
				</Searched>
			)}
		</EditorInspectorSectionField>
	);
}

/** The "Collisions" section. */
export const collisionsRow: Row<AbstractMesh> = { kind: "component", component: MeshCollisions, when: (mesh) => mesh.geometry !== null };
