import { afterEach, expect, test, vi } from "vitest";
import type { MeshGroup } from "./scene/meshGroup.ts";
import { ShaderBudget } from "./shaderBudget.ts";

const makeGroup = (shader: string, isUrgent = false) =>
	({ isUrgent, parts: { surface: { customProgramCacheKey: () => shader }, geometry: { attributes: {} } } }) as unknown as MeshGroup;

afterEach(() => void vi.useRealTimers());

test("a frame that builds a shader leaves others that need it to the next, unless they were to be seen before", () => {
	// Whoever is slow gets fewer.
	vi.useFakeTimers({ toFake: ["performance"] });
	const budget = new ShaderBudget();
	const groups = [makeGroup("brick"), makeGroup("brick"), makeGroup("brick", true), makeGroup("glass")];
	const admit = () => groups.map((group) => budget.admit(group));
	budget.begin(true);
	expect(admit()).toEqual([true, false, true, false]);
	groups.push(makeGroup("glass"));
	budget.begin(true);
	expect(admit()).toEqual([true, true, true, true, false]);
	budget.begin(false);
	expect(admit()).toEqual([true, true, true, true, true]);
});
