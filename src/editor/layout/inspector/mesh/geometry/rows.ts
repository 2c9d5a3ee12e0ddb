/*
 * Lists the inspector's sections for meshes that are built from stored values. A section is shown
 * when the type in the mesh's metadata equals its own, and the types differ, so a mesh gets at
 * most one. Its rows edit the object from getShape, where a write builds the geometry anew.
 */
import { Mesh, type PlainRecord } from "korvale";
import type { ShapeType } from "../../../../../kinds/mesh/shapes.ts";
import { on, type Row } from "../../../../fields/row-kinds.ts";
import { groundSection } from "./ground-rows.ts";
import { getShape } from "./shapes.ts";

const sides = [
	{ text: "Front", value: Mesh.FRONTSIDE },
	{ text: "Back", value: Mesh.BACKSIDE },
];
const sideRow: Row<PlainRecord> = { kind: "list", label: "Side Orientation", property: "sideOrientation", items: sides };

/**
 * Without a minimum, the row sets no lower bound; shapes that need one pass it, such as 0.01 for
 * the diameter of a sphere.
 */
const length = (label: string, property: string, min?: number): Row<PlainRecord> => ({ kind: "number", label, property, min, step: 0.1 });
/**
 * The range of 2 to 256 belongs to the row: other code that writes to the shape isn't held to it.
 */
const count = (label: string, property: string): Row<PlainRecord> => ({ kind: "number", label, property, min: 2, max: 256, step: 1 });

/**
 * The title is only shown, while the type must equal the stored one exactly: "Torus Knot" stands
 * above the values of a "TorusKnot".
 */
const shapeSection = (title: string, type: ShapeType, rows: Row<PlainRecord>[]): Row<Mesh> => ({
	kind: "section",
	title,
	when: (mesh) => mesh.metadata?.["type"] === type,
	rows: [on((mesh) => getShape(mesh, type), rows)],
});

/** The values from which the editor has built a mesh, in one section for each shape. */
export const shapeSections: Row<Mesh>[] = [
	shapeSection("Box", "Box", [length("Width", "width"), length("Height", "height"), length("Depth", "depth"), sideRow]),
	shapeSection("Sphere", "Sphere", [length("Diameter", "diameter", 0.01), length("Segments", "segments", 2), sideRow]),
	groundSection,
	shapeSection("Plane", "Plane", [length("Size", "size"), sideRow]),
	shapeSection("Capsule", "Capsule", [
		length("Radius", "radius"),
		length("Height", "height"),
		count("Subdivisions", "subdivisions"),
		count("Top Cap Subdivisions", "topCapSubdivisions"),
		count("Bottom Cap Subdivisions", "bottomCapSubdivisions"),
	]),
	shapeSection("Cylinder", "Cylinder", [
		length("Height", "height"),
		length("Diameter Top", "diameterTop"),
		length("Diameter Bottom", "diameterBottom"),
		count("Subdivisions", "subdivisions"),
	]),
	shapeSection("Torus", "Torus", [
		length("Diameter", "diameter", 0),
		length("Thickness", "thickness", 1),
		count("Tessellation", "tessellation"),
	]),
	shapeSection("Torus Knot", "TorusKnot", [
		length("Radius", "radius", 0),
		length("Tube", "tube", 1),
		count("Radial Segments", "radialSegments"),
		count("Tubular Segments", "tubularSegments"),
	]),
];
