/*
 * Checks which tables are found for an object, and which notes they show for an instance and its
 * source mesh.
 */
import { type AbstractMesh, MeshBuilder } from "korvale";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../../tests/support/scene-editor.ts";
import { getShownRows } from "../../fields/rows.tsx";
import { findInspectors } from "./object-inspector.ts";

// Some of the tables import this module, and finding inspectors loads all tables at once.
vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

test("with nothing selected, no table has anything to show", () => {
	expect(findInspectors(null)).toEqual([]);
});

// A plain object with this flag and a path is enough, and exactly one table may accept it.
test("objects that plug-ins bring for files are shown as files", () => {
	expect(findInspectors({ isFileInspectorObject: true, absolutePath: "/game/assets/wood.png" })).toHaveLength(1);
});

test("an instance says with which mesh it shares its material, and that mesh says nothing", () => {
	const { editor, scene } = createSceneEditor();
	const box = MeshBuilder.CreateBox("Crate", {}, scene);
	// Only notes outside of sections are collected. The "Type" row is of the same kind but lies
	// within "Common", which is not opened here, so it does not disturb the empty list expected
	// for the box.
	const listNotes = (mesh: AbstractMesh) =>
		findInspectors(mesh)
			.flatMap(({ rows }) => getShownRows(rows, mesh, editor))
			.flatMap(({ row }) => (row.kind === "info" ? [row.text(mesh as never, editor)] : []));
	expect(listNotes(box.createInstance("Copy"))).toEqual([expect.stringMatching(/material.*"Crate"/)]);
	expect(listNotes(box)).toEqual([]);
});
