/*
 * Describes the physics section of the inspector, which creates, removes and edits the rigid body
 * of a mesh. The "Enabled" switch edits the `physicsAggregate` property itself, and the rows under
 * `on` appear only once there is an aggregate. Shape, body values and material are each reached
 * through an object of their own, derived from that aggregate. Conversions stand between the
 * fields and the engine where the shown value is not the stored one, as with the switch and the
 * shape type.
 */
import { system } from "desktop-shell/page";
import { type AbstractMesh, type PhysicsAggregate, PhysicsMotionType, type PhysicsShape, PhysicsShapeType } from "korvale";
import { isGaussianSplattingPartProxyMesh } from "../../../../tools/guards/nodes.ts";
import { hasForm, isModel } from "../../../../tools/node/models.ts";
import { getHelpPage } from "../../../commands/help.ts";
import { attachBody, BodyValues, createAggregate, createShape } from "../../../edits/body.ts";
import { on, type Row } from "../../../fields/row-kinds.ts";
import { SwitchedOff } from "../../../fields/switched-off.ts";
import type { ValueConversion } from "../../../fields/value.ts";

const shapeTypes = [
	{ text: "Box", value: PhysicsShapeType.BOX },
	{ text: "Sphere", value: PhysicsShapeType.SPHERE },
	{ text: "Capsule", value: PhysicsShapeType.CAPSULE },
	{ text: "Cylinder", value: PhysicsShapeType.CYLINDER },
	{ text: "Mesh", value: PhysicsShapeType.MESH },
];

const motionTypes = [
	{ text: "Static", value: PhysicsMotionType.STATIC },
	{ text: "Dynamic", value: PhysicsMotionType.DYNAMIC },
	{ text: "Animated", value: PhysicsMotionType.ANIMATED },
];

/**
 * Taken from an aggregate so that a later one can be made alike. The material is copied, so
 * changes to the shape's own material object do not reach the remembered values.
 */
const readBody = ({ body, shape }: PhysicsAggregate) => {
	const { mass, motionType } = new BodyValues(body);
	return { type: shape.type, mass, motionType, material: { ...shape.material } };
};

/**
 * There is one for the whole module, and each conversion names its mesh as the owner. It therefore
 * outlasts the rows, which may be built again.
 */
const switchedOff = new SwitchedOff<ReturnType<typeof readBody>>();

/** The switch edits the physics body itself, so that undo restores the same one. A new one has the mesh's present size. */
const existence = (mesh: AbstractMesh): ValueConversion =>
	switchedOff.convert({
		owner: mesh,
		find: () => mesh.physicsAggregate,
		read: readBody,
		// `last` holds what `readBody` returned, if there is anything to go by. Without it, type
		// and mass are passed as undefined and `createAggregate` decides.
		make(last) {
			const aggregate = createAggregate(mesh, last?.type, last?.mass);
			// Motion type and material are not among the arguments of `createAggregate`, so they
			// are set on the finished aggregate. The material is copied once more, to keep the
			// remembered one apart from the shape's.
			if (last) {
				aggregate.body.setMotionType(last.motionType);
				aggregate.shape.material = { ...last.material };
			}
			return aggregate;
		},
	});

/** Shapes are replaced as a whole: a new one has default friction, and undo restores the previous one with its own. */
const shapeOfType = (aggregate: PhysicsAggregate): ValueConversion => ({
	// The property holds a shape object, but the list offers types, so the type is shown and a
	// shape is stored. Choosing the present type gives back the same shape, and with it the
	// friction and restitution set so far: picking "Box" for a box changes nothing.
	show: (shape: PhysicsShape) => shape.type,
	store: (type: PhysicsShapeType) =>
		type === aggregate.shape.type ? aggregate.shape : createShape(type, aggregate.transformNode as AbstractMesh), // the section is for meshes
});

/** Models with several materials have a mesh for each, below a node without a shape. */
const isOneOfSeveralParts = ({ parent }: AbstractMesh) => parent !== null && isModel(parent) && parent.getChildren(hasForm).length > 1;

/**
 * Passes on the missing aggregate as it is, so that `on` has no object and the rows for motion and
 * mass are left out.
 */
const getBodyValues = (mesh: AbstractMesh) => mesh.physicsAggregate && new BodyValues(mesh.physicsAggregate.body);

function AdvancedCollisions() {
	const documentation = getHelpPage("engine");
	// Without a help page for the engine, the same words appear as plain text, so the tooltip
	// still reads as a full sentence.
	return documentation ? (
		<button type="button" className="underline" onClick={() => system.openUrl(`${documentation}/physics/character-controllers`)}>
			advanced collisions
		</button>
	) : (
		"advanced collisions"
	);
}

const tooltip = (
	<>
		Configure physics. Can be used also for <AdvancedCollisions />.
	</>
);

/** The rigid body that a mesh has in the game. */
export const physicsRow: Row<AbstractMesh> = {
	kind: "section",
	title: "Physics",
	when: (mesh) => mesh.geometry !== null && !isGaussianSplattingPartProxyMesh(mesh),
	tooltip,
	rows: [
		{ kind: "switch", label: "Enabled", property: "physicsAggregate", convert: existence, follow: attachBody },
		{
			kind: "info",
			// The parent is certain here, because `isOneOfSeveralParts` is false for a mesh
			// without one.
			text: ({ parent }) =>
				`A part of "${parent!.name}" that falls by itself. "Merge meshes..." makes one mesh of all parts, and so one body.`, // `when` has looked
			when: (mesh) => mesh.physicsAggregate !== null && isOneOfSeveralParts(mesh),
		},
		on(
			(mesh) => mesh.physicsAggregate,
			[
				{ kind: "divider" },
				{ kind: "list", label: "Shape Type", property: "shape", items: shapeTypes, convert: shapeOfType },
				{
					kind: "info",
					text: () => "While it moves, it is solid: nothing goes below this table or into this bucket.",
					// Both dynamic and animated bodies count as moving. Changing either the shape
					// type or the motion type can make the note come or go.
					when: ({ shape, body }) => shape.type === PhysicsShapeType.MESH && body.getMotionType() !== PhysicsMotionType.STATIC,
				},
			],
		),
		on(getBodyValues, [
			{ kind: "list", label: "Motion Type", property: "motionType", items: motionTypes },
			{ kind: "divider" },
			{ kind: "number", label: "Mass", property: "mass", min: 0, when: ({ motionType }) => motionType !== PhysicsMotionType.STATIC },
		]),
		on(
			(mesh) => mesh.physicsAggregate?.shape.material,
			[
				{ kind: "number", label: "Friction", property: "friction", min: 0, max: 1 },
				{ kind: "number", label: "Restitution", property: "restitution", min: 0, max: 1 },
			],
		),
	],
};
