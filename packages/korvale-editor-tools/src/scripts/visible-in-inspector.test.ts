/*
 * Checks that the inspector's decorators record the same property list under both calling
 * conventions. Some tests compile a snippet with esbuild and run the result through `new
 * Function`; others apply a decorator by hand to a prototype and a property name, as experimental
 * decorators do. The lists are then read back with `getVisibleInInspector`. One separate test
 * covers the normalizing of atlas data.
 */
import { transform } from "esbuild";
import { expect, test } from "vitest";
import * as tools from "../index.ts";

const source = `
	import { visibleAsNumber, visibleAsEntity, visibleAsAsset, visibleAsVector3 } from "korvale-editor-tools";
	class Base {
		@visibleAsNumber("Speed", { min: 0, max: 10, group: "Motion" }) speed = 2;
	}
	export default class Door extends Base {
		@visibleAsEntity("node", "Hinge") hinge = null;
		@visibleAsAsset("material", undefined, { typeRestriction: "PBRMaterial" }) wood = null;
		@visibleAsVector3("Angles", { asDegrees: true }) private angles = null;
	}
	export const BaseClass = Base;
`;

// Projects are compiled with their own settings, and the inspector's worker with none.
test.each([true, false])("a class lists its decorated properties, with experimental decorators: %s", async (experimentalDecorators) => {
	// The `cjs` format turns the snippet's import into a `require` call, which can be answered
	// below, and the `node20` target makes esbuild rewrite the decorators into plain JavaScript.
	const { code } = await transform(source, {
		loader: "ts",
		format: "cjs",
		target: "node20",
		tsconfigRaw: { compilerOptions: { experimentalDecorators } },
	});
	const module = { exports: {} as { default: new () => { speed: number }; BaseClass: unknown } };
	// The compiled code replaces `module.exports`, so results must be read from `module`
	// afterwards. Its `require` returns `tools` whatever name it is given.
	new Function("module", "exports", "require", code)(module, module.exports, () => tools);
	// The inherited `speed` comes first because the subclass's list starts as a copy of the
	// base's.
	expect(tools.getVisibleInInspector(module.exports.default)).toEqual([
		{ propertyKey: "speed", label: "Speed", configuration: { type: "number", min: 0, max: 10, group: "Motion" } },
		{ propertyKey: "hinge", label: "Hinge", configuration: { type: "entity", entityType: "node" } },
		{ propertyKey: "wood", configuration: { type: "asset", assetType: "material", typeRestriction: "PBRMaterial" } },
		{ propertyKey: "angles", label: "Angles", configuration: { type: "vector3", asDegrees: true } },
	]);
	// Still one entry: decorating `Door` added to its own copy, not to the list of `Base`.
	expect(tools.getVisibleInInspector(module.exports.BaseClass)).toHaveLength(1);
	expect(tools.getVisibleInInspector(class {})).toBeNull();
	expect(new module.exports.default().speed).toBe(2);
});

test.each([true, false])("a decorator without its brackets says so, with experimental decorators: %s", async (experimentalDecorators) => {
	const { code } = await transform(`class Door { @visibleAsNumber speed = 2; } new Door();`, {
		loader: "ts",
		target: "node20",
		tsconfigRaw: { compilerOptions: { experimentalDecorators } },
	});
	// Experimental decorators pass the prototype, which is no string label; standard ones pass
	// undefined and a context whose `kind` is "field". Both are caught while the class is being
	// defined.
	expect(() => new Function("visibleAsNumber", code)(tools.visibleAsNumber)).toThrow("written with brackets");
});

// The compiler of a game, too, must know which options each type takes.
test.each([
	["number", tools.visibleAsNumber("Size", { min: 0, max: 10, step: 1 })],
	["string", tools.visibleAsString("Size", { multiline: true })],
	["vector2", tools.visibleAsVector2("Size", { min: 0, max: 10, asDegrees: true })],
	["vector3", tools.visibleAsVector3("Size", { min: 0, max: 10, asDegrees: true })],
	["color3", tools.visibleAsColor3("Size", { noClamp: true, noColorPicker: true })],
	["color4", tools.visibleAsColor4("Size", { noClamp: true, noColorPicker: true })],
	["texture", tools.visibleAsTexture("Size", { acceptCubes: true })],
])("the decorator for a %s takes its options", (type, decorate) => {
	class Door {}
	// The list ends up on `Door` itself, reached through the prototype's `constructor`.
	decorate(Door.prototype, "size");
	const [entry] = tools.getVisibleInInspector(Door)!;
	expect(entry!.configuration.type).toBe(type);
	expect(Object.values(entry!.configuration)).not.toContain(undefined);
});

test("an atlas lists its frames, whichever way they were written, and a second call changes nothing", () => {
	const frame = { x: 0, y: 0, w: 10, h: 20 };
	for (const frames of [{ "a.png": { frame } }, [{ filename: "a.png", frame }]]) {
		const atlas = { frames, meta: { image: "sheet.png" } };
		tools.normalizeAtlasJson(atlas);
		// The atlas is changed in place, so this call receives frames that are already a list and
		// must leave them so.
		tools.normalizeAtlasJson(atlas);
		expect(atlas).toEqual({ frames: [{ filename: "a.png", frame }], meta: { image: "sheet.png" } });
	}
});

test("a subclass that describes an inherited property anew shows it once", () => {
	class Base {}
	tools.visibleAsNumber("Speed", { max: 5 })(Base.prototype, "speed");
	tools.visibleAsNumber("Weight")(Base.prototype, "weight");
	class Enemy extends Base {}
	// `Base` has to be decorated before this, since the first decorator on `Enemy` copies the list
	// as it is then. The new `speed` replaces the copied entry at index 0, so it stays ahead of
	// `weight`, and `Base` keeps its limit of 5.
	tools.visibleAsNumber("Speed", { max: 50 })(Enemy.prototype, "speed");
	const limits = (type: unknown) =>
		tools.getVisibleInInspector(type)!.map(({ propertyKey, configuration }) => [propertyKey, (configuration as { max?: number }).max]);
	expect([limits(Base), limits(Enemy)]).toEqual([
		[
			["speed", 5],
			["weight", undefined],
		],
		[
			["speed", 50],
			["weight", undefined],
		],
	]);
});
