import { expect, test } from "vitest";
import type { MeshGroup } from "./scene/meshGroup.ts";
import { ShaderBudget } from "./shaderBudget.ts";

/**
 * Without attributes all groups are of one kind, so the shader alone decides whether something is
 * built.
 */
const makeGroup = (shader: string, isUrgent = false) =>
	({ isUrgent, parts: { surface: { customProgramCacheKey: () => shader }, geometry: { attributes: {} } } }) as unknown as MeshGroup;

test("while frames run, what needs a new shader waits for it, unless it was to be seen before", () => {
	const budget = new ShaderBudget();
	const groups = [makeGroup("brick"), makeGroup("glass"), makeGroup("glass", true), makeGroup("glass")];
	const admit = () => groups.map((group) => budget.admit(group));
	budget.begin(true);
	// The urgent glass is admitted unbuilt and thereby marks its shader as built, which lets in
	// the last glass but comes too late for the first.
	expect(admit()).toEqual([false, false, true, true]);
	budget.finish([groups[0]!]);
	// Those that find their shader still take a moment each.
	groups.push(...Array.from({ length: 20 }, () => makeGroup("brick")));
	budget.begin(true);
	expect(budget.hasNew).toBe(true);
	// Three were admitted before and eight more may join, which makes 11 of 24.
	expect(admit().filter((isAdmitted) => isAdmitted).length).toBeLessThan(20);
	// A single frame shows everything.
	groups.push(makeGroup("water"));
	budget.begin(false);
	expect(admit()).not.toContain(false);
});
