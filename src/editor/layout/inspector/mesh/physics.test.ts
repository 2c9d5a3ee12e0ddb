/*
 * Checks which notes the physics section shows as a mesh gets a body, becomes static and gets a
 * sibling. It goes through the rows as data, without rendering them.
 */
import { Mesh, MeshBuilder, PhysicsMotionType, PhysicsShapeType } from "korvale";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../../../tests/support/scene-editor.ts";
import { createAggregate } from "../../../edits/body.ts";
import type { Row } from "../../../fields/row-kinds.ts";
import { getShownRows } from "../../../fields/rows.tsx";
import { physicsRow } from "./physics.tsx";

// The physics rows import this module, so a support file takes its place. Vitest moves the call
// above the imports.
vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));

test("who makes a hollow thing move, or a part of a model, is told what that means", () => {
	const { editor, scene } = createSceneEditor();
	const barrel = new Mesh("barrel", scene);
	const [staves, hoops] = ["staves", "hoops"].map((name) => MeshBuilder.CreateBox(name, {}, scene)) as [Mesh, Mesh];
	staves.parent = barrel;
	const tell = () => {
		// Sections come back with their rows still inside, so the function calls itself for these,
		// with the object that belongs to them.
		const list = (rows: readonly Row<never>[], object: object): string[] =>
			getShownRows(rows, object, editor).flatMap(({ row, object }) =>
				row.kind === "info" ? [String(row.text(object as never, editor))] : "rows" in row ? list(row.rows as never, object) : [],
			);
		// The first word is enough to tell the notes apart, and leaves the rest of their wording
		// free.
		return list([physicsRow as Row<never>], staves).map((text) => text.split(" ")[0]);
	};
	expect(tell()).toEqual([]);
	staves.physicsAggregate = createAggregate(staves, PhysicsShapeType.MESH);
	expect(tell()).toEqual(["While"]);
	staves.physicsAggregate.body.setMotionType(PhysicsMotionType.STATIC);
	expect(tell()).toEqual([]);
	// With a second child, the staves are one of several parts. Their body is static by now, so
	// the note about moving stays away.
	hoops.parent = barrel;
	expect(tell()).toEqual(["A"]);
});
