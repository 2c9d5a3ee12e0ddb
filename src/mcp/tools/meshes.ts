/*
 * Turns tool calls into changes of the meshes in a scene. A call first resolves its node by id or
 * name and reads its arguments, so that a wrong value is refused before the change it belongs to
 * begins. The small functions on top do the checking and throw messages meant for the caller; the
 * handlers below make the change, hand the node to the editor to show, and answer with its
 * summary. Reading bounds is the exception, since it changes and shows nothing.
 */
import type { AbstractMesh, Node, PlainRecord, Vector3 } from "korvale";
import { assignMaterial } from "../../editor/edits/assign-material.ts";
import { attachBody, BodyValues, canHaveShape, createAggregate, createShape } from "../../editor/edits/body.ts";
import { createInstances } from "../../editor/edits/create-instance.ts";
import { cloneNode } from "../../kinds/clone.ts";
import { getPhysicsShapeForMesh } from "../../kinds/mesh/body.ts";
import { addMeshCommands } from "../../kinds/mesh/primitives.ts";
import { isAbstractMesh, isMesh } from "../../tools/guards/nodes.ts";
import { setFaded } from "../../tools/mesh/faded-meshes.ts";
import { isNodeVisibleInGraph } from "../../tools/node/metadata.ts";
import { countParts, hasForm, isModel, measureBelow, nameForms } from "../../tools/node/models.ts";
import type { meshesTools } from "../descriptions/meshes.ts";
import type { HandlersOf } from "../handler.ts";
import {
	checkIsThere,
	complete,
	findNamed,
	resolveEditableNode,
	resolveNode,
	resolveOptionalParent,
	resolveOwnNode,
	toNodeSummary,
} from "../objects.ts";
import { withNamedMaterial } from "../own-copy.ts";
import { describePhysics, physicsMotionTypes, physicsShapeTypes } from "../physics.ts";
import { toVector3 } from "../properties.ts";
import { changeWithoutPreview, showChanged, showObject } from "../show.ts";
import { setTransformValues } from "../transform-values.ts";

/** "add-torus-knot-mesh" makes what agents call "torusknot". */
const primitives = new Map(addMeshCommands.map(({ id, make }) => [id.split("-").slice(1, -1).join(""), make]));

/** Many more would crash the page, and lose all unsaved work. */
const maxInstances = 20_000;

/**
 * `lack` is put right behind "mesh" in the message, so it has to begin with a space, as " and has
 * no bounding info" does.
 */
function requireMesh(node: Node, lack = ""): AbstractMesh {
	if (!isAbstractMesh(node)) {
		throw new Error(`Node "${node.name}" is not a mesh${lack}.`);
	}
	return node;
}

/**
 * Returns `never`, so it can stand as an operand of `??` or as a branch of a conditional without
 * adding to the type of the result.
 */
const refuseSource = ({ name }: Node, use: string): never => {
	throw new Error(`Source node "${name}" is not a Mesh and cannot be ${use}.`);
};

/** A material on the root of a model would not be visible. */
function requireForm(node: Node): AbstractMesh {
	if (hasForm(node)) {
		return node;
	}
	// Names and ids of the nodes below that do have geometry go into the message, so that the next
	// call can pick one of them.
	const forms = nameForms(node, ({ id, name }) => `"${name}" (${id})`);
	if (!forms) {
		throw new Error(`Node "${node.name}" ${isAbstractMesh(node) ? "has no geometry" : "is not a mesh"}.`);
	}
	throw new Error(`Node "${node.name}" has no geometry of its own. Below it are ${forms}.`);
}

/** Where instances are to be placed. Read before the first one is created. */
function readTransforms(transforms: unknown): PlainRecord[] {
	if (!Array.isArray(transforms)) {
		throw new Error('"transforms" must be a list of { "position": [x, y, z], "rotation": …, "scaling": … }.');
	}
	return transforms.map((transform) => {
		// Only the values that were given are kept: a list of { position: [1, 2, 3] } and null
		// becomes one record with a position and one empty record.
		const given = ["position", "rotation", "scaling"].filter((name) => transform?.[name] !== undefined);
		return Object.fromEntries(given.map((name) => [name, toVector3(transform[name])]));
	});
}

function countInstances(count: unknown, transforms: readonly unknown[], parts: number): number {
	// The longer of both wins: a count of 2 with three transforms makes 3, and neither of them
	// makes 1. A count that is no number becomes NaN here, which the check for whole numbers below
	// refuses.
	const wanted = Math.max(Number(count ?? 0), transforms.length, 1);
	// The limit is on parts, not on instances: a model with 3 parts can be instanced 6666 times.
	// With more than 20000 parts the limit is 0, and even one instance is refused.
	const most = Math.floor(maxInstances / parts);
	if (!Number.isInteger(wanted) || wanted > most) {
		const reason = parts > 1 ? `, since each has ${parts} parts` : "";
		throw new Error(`"count" must be a whole number, and at most ${most} instances can be made in one call${reason}.`);
	}
	return wanted;
}

/** The engine's value for a name. The argument may be missing. */
function readType<T>(what: string, types: Readonly<Record<string, T>>, name: unknown): T | undefined {
	const type = findNamed(types, name);
	// A missing or null name gives undefined, which callers read as "keep what is there". Only a
	// name that was given but isn't known is an error.
	if ((name ?? null) !== null && type === undefined) {
		throw new Error(`Unknown physics ${what} type "${name}". Supported: ${Object.keys(types).join(", ")}.`);
	}
	return type;
}

/**
 * Both types are read and the geometry is checked before the first write, so a refused call leaves
 * the body of the mesh as it was.
 */
function changeBody(mesh: AbstractMesh, { shapeType, motionType, mass, friction, restitution }: PlainRecord) {
	const shape = readType("shape", physicsShapeTypes, shapeType);
	const motion = readType("motion", physicsMotionTypes, motionType);
	// The shape to check is the one asked for, else the one the mesh has already, else the one
	// that its kind would get.
	if (!canHaveShape(mesh, shape ?? mesh.physicsAggregate?.shape.type ?? getPhysicsShapeForMesh(mesh))) {
		throw new Error(`Node "${mesh.name}" has no geometry of its own that a physics shape of type "mesh" could have.`);
	}
	// An existing aggregate is kept and changed below, so that a call with only a friction doesn't
	// reset the rest.
	mesh.physicsAggregate ??= createAggregate(mesh, shape, mass);
	attachBody(mesh);
	const aggregate = mesh.physicsAggregate;
	if (shape !== undefined) {
		aggregate.shape = createShape(shape, mesh);
	}
	const values = new BodyValues(aggregate.body);
	// With `??`, a missing or null value keeps the present one, while a mass of 0 is still
	// written.
	values.motionType = motion ?? values.motionType;
	values.mass = mass ?? values.mass;
	// Has to come after the shape may have been replaced, so that the values land on the shape in
	// use. The spread keeps the other fields of its material.
	const { material } = aggregate.shape;
	aggregate.shape.material = {
		...material,
		friction: friction ?? material.friction,
		restitution: restitution ?? material.restitution,
	};
}

/**
 * From min (-1, 0, 0) and max (3, 2, 4) come the center (1, 1, 2) and the size (4, 2, 4).
 */
const describeBox = (min: Vector3, max: Vector3): PlainRecord => ({
	min: min.asArray(),
	max: max.asArray(),
	center: min.add(max).scale(0.5).asArray(),
	size: max.subtract(min).asArray(),
});

/**
 * Takes the center out and passes on min, max and size.
 */
function describeHierarchy({ min, max }: { min: Vector3; max: Vector3 }): PlainRecord {
	const { center: _, ...hierarchyWorld } = describeBox(min, max);
	return hierarchyWorld;
}

export const meshesHandlers: HandlersOf<typeof meshesTools> = {
	create_primitive_mesh(scene, { type, name, position, ...named }, { editor }) {
		const parent = resolveOptionalParent(scene, named);
		const make = primitives.get(type);
		if (!make) {
			throw new Error(`Unknown primitive mesh type: ${type}`);
		}
		const mesh = complete(make(editor, parent ?? undefined), (mesh) => {
			// An empty name counts as none and keeps the one that `make` gave.
			mesh.name = name || mesh.name;
			setTransformValues(mesh, { position });
		});
		showChanged(editor, mesh);
		return toNodeSummary(mesh);
	},

	create_instance(scene, { sourceNodeId, sourceNodeName, count, transforms, name, ...named }, { editor }) {
		const source = resolveOwnNode(scene, sourceNodeId, sourceNodeName);
		if (!isMesh(source) && !isModel(source)) {
			refuseSource(source, "instanced");
		}
		const parent = resolveOptionalParent(scene, named);
		const values = readTransforms(transforms ?? []);
		// Counted by the parts of the source, because each part of a model adds to the load.
		const wanted = countInstances(count, values, countParts(source));
		const instances = changeWithoutPreview(() => {
			const made = createInstances(editor, source, wanted);
			for (const [index, instance] of made.entries()) {
				if (name) {
					// Three instances named "Tree" become "Tree 0", "Tree 1" and "Tree 2"; a
					// single one is just "Tree".
					instance.name = wanted > 1 ? `${name} ${index}` : name;
				}
				instance.parent = parent ?? instance.parent;
				// There can be fewer transforms than instances. With a count of 5 and two
				// transforms, the last three get an empty record.
				setTransformValues(instance, values[index] ?? {});
			}
			return made;
		});
		// Only the last instance is shown. An empty list means that the source could not be
		// instanced after all, which ends in the same refusal as above.
		showObject(editor, instances.at(-1) ?? refuseSource(source, "instanced"));
		// Instances of a single mesh come without its children, so the answer names those that the
		// graph shows. A model is instanced as a whole and leaves none behind.
		const left = isModel(source) ? [] : source.getChildMeshes().filter(isNodeVisibleInGraph);
		return { instances: instances.map(toNodeSummary), ...(left.length > 0 && { withoutChildren: left.map(({ name }) => name) }) };
	},

	clone_mesh(scene, { sourceNodeId, sourceNodeName, name, cloneGeometry = false }, { editor }) {
		const source = resolveOwnNode(scene, sourceNodeId, sourceNodeName);
		const isWhole = isModel(source);
		// A model is cloned with all that is below it, a mesh on its own. The geometry stays
		// shared with the source unless `cloneGeometry` asks for a copy.
		const options = { doNotCloneChildren: !isWhole, shareGeometry: !cloneGeometry, shareSkeleton: true };
		const clone =
			isMesh(source) || isWhole ? changeWithoutPreview(() => cloneNode(editor, source, options)) : refuseSource(source, "cloned");
		if (!clone) {
			throw new Error(`Source node "${source.name}" cannot be cloned.`);
		}
		clone.name = name || `${source.name} (Clone)`;
		showObject(editor, clone);
		return toNodeSummary(clone);
	},

	set_mesh_material(scene, { nodeId, nodeName, ...named }, { editor }) {
		const mesh = requireForm(resolveEditableNode(scene, nodeId, nodeName));
		return withNamedMaterial(scene, named, (material) => {
			// `withNamedMaterial` decides when this runs, so the mesh is checked again right
			// before it is changed.
			checkIsThere(mesh);
			assignMaterial(mesh, material);
			showChanged(editor, mesh);
			return toNodeSummary(mesh);
		});
	},

	set_mesh_visibility(scene, { nodeId, nodeName, isVisible, isEnabled, visibility }, { editor }) {
		const node = resolveOwnNode(scene, nodeId, nodeName);
		// Enabling reaches the children, so with `isEnabled` the root of a model or a mesh without
		// geometry will do.
		if (isEnabled === undefined) {
			requireForm(node); // the other values have no effect on its children
		} else if (!isModel(node)) {
			requireMesh(node);
		}
		changeWithoutPreview(() => {
			// Asks for the node's own state, without its parents. Otherwise, a node below a
			// disabled parent would itself be disabled by a call that only sets `visibility`.
			node.setEnabled(isEnabled ?? node.isEnabled(false));
			if (isAbstractMesh(node)) {
				node.isVisible = isVisible ?? node.isVisible;
				// Accepts 0 as a value, and leaves the visibility alone when it is missing or
				// null.
				if (typeof visibility === "number") {
					setFaded(node, false); // otherwise, it would get its previous visibility back when the pointer leaves it
					node.visibility = visibility;
				}
			}
		});
		showObject(editor, node);
		return toNodeSummary(node);
	},

	set_mesh_physics(scene, { nodeId, nodeName, enabled = true, ...values }, { editor }) {
		const mesh = requireMesh(resolveEditableNode(scene, nodeId, nodeName), " and cannot have a physics body");
		if (enabled) {
			changeBody(mesh, values);
		} else {
			// Both branches set the aggregate first and call `attachBody` after it, which brings
			// the mesh in line with what is now there, or with null.
			mesh.physicsAggregate = null;
			attachBody(mesh);
		}
		showChanged(editor, mesh);
		return { ...toNodeSummary(mesh), physics: describePhysics(mesh) };
	},

	get_mesh_bounding_info(scene, { nodeId, nodeName }) {
		const node = resolveNode(scene, nodeId, nodeName);
		// A node that isn't a mesh is measured by the meshes below it. If there are none,
		// `requireMesh` refuses it.
		const below = isAbstractMesh(node) ? null : measureBelow(node);
		if (below) {
			return { hierarchyWorld: describeHierarchy(below) };
		}
		const mesh = requireMesh(node, " and has no bounding info");
		const { minimum, maximum, minimumWorld, maximumWorld } = mesh.getBoundingInfo().boundingBox;
		// Unlike `world`, which is the box of this mesh alone, this one takes in its children.
		const hierarchyWorld = describeHierarchy(mesh.getHierarchyBoundingVectors());
		return { local: describeBox(minimum, maximum), world: describeBox(minimumWorld, maximumWorld), hierarchyWorld };
	},
};
