/*
 * Drives `importWithNotices` with a fake provider and reads from the mocked `toast` which imports
 * have begun. Each import that gets its turn stops at the permission question, whose answer the
 * test holds back in `refuse`, so the test decides when a turn becomes free.
 */
import type { ReactElement } from "react";
import { expect, test, vi } from "vitest";
import { messages } from "../../tests/support/file-shell.ts";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import type { Editor } from "../editor/main.tsx";
import { toast } from "../ui/toaster.tsx";
import { endImports } from "./import-asset.ts";
import type { ImportProgress } from "./import-progress.tsx";
import { importWithNotices } from "./import-with-notices.tsx";
import type { MarketplaceProvider } from "./provider.ts";
import type { MarketplaceAsset } from "./records.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
// `toast` is called directly for the progress notice and through its methods for results, so the
// mock has to be both.
vi.mock("../ui/toaster.tsx", () => ({ toast: Object.assign(vi.fn(), { success: vi.fn(), error: vi.fn(), dismiss: vi.fn() }) }));
vi.stubGlobal("localStorage", { getItem: () => null });

test("of many imports, three run at a time; each has its notice from then on, and none begins after all were ended", async () => {
	const { editor } = createSceneEditor({ projectPath: "/project/project.kvleditor" });
	const provider = { id: "shop", downloads: new Map(), getFilesToDownload: () => [{ url: "https://a.test/a.png", path: "a.png" }] };
	/** Each import first asks whether it may write. */
	const refuse: (() => void)[] = [];
	vi.spyOn(messages, "request").mockImplementation(() => new Promise((resolve) => refuse.push(() => resolve(false))));
	const imports = ["chair", "table", "lamp", "shelf", "bed"].map((id) => {
		const asset = { id, name: id } as MarketplaceAsset;
		return importWithNotices(editor as Editor, provider as unknown as MarketplaceProvider, asset, { quality: "1K", type: "png" }).catch(
			() => {},
		);
	});
	const listNotices = () =>
		vi.mocked(toast).mock.calls.map(([notice]) => (notice as ReactElement<Parameters<typeof ImportProgress>[0]>).props.asset.name);
	// Nothing is awaited before this line: the first three turns begin within the calls
	// themselves.
	expect(listNotices()).toEqual(["chair", "table", "lamp"]);
	refuse[1]!();
	await imports[1];
	expect(listNotices()).toEqual(["chair", "table", "lamp", "shelf"]);
	// Not awaited yet, because the begun imports can't settle before their questions are answered.
	const end = endImports();
	for (const answer of refuse) {
		answer();
	}
	await end;
	// "bed" gets a turn, but its signal is already aborted.
	expect(listNotices()).toHaveLength(4);
});
