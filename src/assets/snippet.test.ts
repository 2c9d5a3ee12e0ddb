/*
 * Calls both functions directly, so no snippet is requested from the web, and the material is
 * parsed into a real scene.
 */
import { NodeMaterial, NullEngine, Scene } from "korvale";
import { expect, test, vi } from "vitest";
import { getSnippetUrl, parseSnippet } from "./snippet.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

test("an id names one snippet of the service, whatever it holds", () => {
	// The outer spaces and the service's final slash go. "?", "/" and "#" are encoded, so none of
	// them can begin a query, a folder or a fragment.
	expect(getSnippetUrl("https://shared.example/nodes/", " A1?b/../c#2 ")).toBe("https://shared.example/nodes/A1%3Fb%2F..%2Fc%232");
	// Encoding leaves dots as they are, and a URL with ".." would lead to the parent folder.
	expect(() => getSnippetUrl("https://shared.example", "..")).toThrow("not a valid snippet id");
	expect(() => getSnippetUrl("http://shared.example", "A1")).toThrow("https");
});

test("a snippet becomes a material of its own; anything else is refused", () => {
	const scene = new Scene(new NullEngine());
	const shared = new NodeMaterial("Velvet", scene);
	shared.setToDefault();
	const record = shared.serialize();
	const material = parseSnippet(record, scene);
	expect(material).toBeInstanceOf(NodeMaterial);
	expect([material.name, material.id === record.id, material.uniqueId === record.uniqueId]).toEqual(["Velvet", false, false]);
	// `parseSnippet` replaces the outer `customType`, so this record is still read as a node
	// material.
	expect(() => parseSnippet({ customType: "KORVALE.PBRMaterial", blocks: [{ customType: "Nothing" }] }, scene)).toThrow("no node material");
});
