/*
 * Runs `addProject` against a replaced `localStorage` that either accepts or refuses to store, and
 * counts the notices.
 */
import { afterEach, expect, test, vi } from "vitest";
import { addProject } from "./add-project.ts";

/**
 * Hoisted, because `vi.mock` is moved above the imports and its factory needs this function.
 */
const error = vi.hoisted(() => vi.fn());
vi.mock("../ui/toaster.tsx", () => ({ toast: { error } }));
afterEach(() => void vi.unstubAllGlobals());

test.each([
	["stored", true, 0],
	["refused", false, 1],
])("the user is told if a project isn't on the list: it was %s", async (_, isStored, notices) => {
	vi.spyOn(console, "error").mockImplementation(() => {});
	const setItem = () => {
		if (!isStored) {
			throw new Error("The quota has been exceeded.");
		}
	};
	// The list starts empty; only storing it can fail.
	vi.stubGlobal("localStorage", { getItem: () => null, setItem });
	await addProject("/game/project.kvleditor");
	expect(error).toHaveBeenCalledTimes(notices);
});
