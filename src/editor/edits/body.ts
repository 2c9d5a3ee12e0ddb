import { type AbstractMesh, PhysicsAggregate, type PhysicsBody, type PhysicsMotionType, PhysicsShape, PhysicsShapeType } from "korvale";
import { getPhysicsShapeForMesh } from "../../kinds/mesh/body.ts";
import { isOfGame } from "../../tools/activity.ts";
import { isInstancedMesh, isMesh } from "../../tools/guards/nodes.ts";

/** Creates a physics body for a mesh. `attachBody` then gives it to the mesh. */
export function createAggregate(mesh: AbstractMesh, type = getPhysicsShapeForMesh(mesh), mass = 1): PhysicsAggregate {
	const aggregate = new PhysicsAggregate(mesh, type, { mass });
	// While a scene is edited, its bodies stay where the user puts them. Those of a running game fall.
	aggregate.body.disableSync = !isOfGame(mesh);
	return aggregate;
}

/** Call it after the mesh's `physicsAggregate` has changed. */
export function attachBody(mesh: AbstractMesh) {
	mesh.physicsBody = mesh.physicsAggregate?.body ?? null;
	if (!mesh.physicsAggregate && mesh.metadata) {
		// Otherwise the next save would write the old one.
		delete mesh.metadata["physicsAggregate"];
	}
}

/** The mesh whose triangles a body can use as its shape. */
const getMeshOfShape = (mesh: AbstractMesh) => (isInstancedMesh(mesh) ? mesh.sourceMesh : isMesh(mesh) ? mesh : undefined);

export const canHaveShape = (mesh: AbstractMesh, type: PhysicsShapeType): boolean =>
	type !== PhysicsShapeType.MESH || (getMeshOfShape(mesh)?.getTotalVertices() ?? 0) > 0;

export function createShape(type: PhysicsShapeType, mesh: AbstractMesh): PhysicsShape {
	const source = getMeshOfShape(mesh);
	return new PhysicsShape({ type, parameters: type === PhysicsShapeType.MESH && source ? { mesh: source } : {} }, mesh.getScene());
}

/** Gives fields access to values of a body that can only be read and set by methods. */
export class BodyValues {
	constructor(private readonly _body: PhysicsBody) {}

	get motionType(): PhysicsMotionType {
		return this._body.getMotionType();
	}

	set motionType(type: PhysicsMotionType) {
		this._body.setMotionType(type);
	}

	get mass(): number {
		return this._body.getMassProperties().mass ?? 0;
	}

	set mass(mass: number) {
		this._body.setMassProperties({ ...this._body.getMassProperties(), mass });
	}
}
