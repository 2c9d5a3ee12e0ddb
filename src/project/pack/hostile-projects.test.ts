/*
 * Packs and then uploads copies of a fixture project, each altered by one of the
 * `hostileProjects`, and checks that nothing of the user's is changed, copied or sent. Each case
 * has a temporary folder of its own for the project and the home. What the console and a rejected
 * run say is gathered in `told`, and a local HTTP server stands in for the storage and keeps the
 * bodies of all requests.
 */
import { cpSync, lstatSync, mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { expect, onTestFinished, test, vi } from "vitest";
import { hostileProjects, makeHome, readTree } from "../../../tests/support/hostile-projects.ts";
import { pack, s3 } from "./package/index.ts";

vi.mock("desktop-shell/page", () => import("./package/page.ts"));

// Only the editor takes back interrupted imports.
test.each(hostileProjects.filter(([what]) => !what.includes("import")))(
	"packing a project with %s changes nothing of the user's, copies nothing of it and says why",
	async (_, prepare) => {
		const folder = mkdtempSync(join(tmpdir(), "korvale-hostile-"));
		onTestFinished(() => rmSync(folder, { recursive: true }));
		const project = join(folder, "project");
		cpSync("tests/fixtures/every-kind", project, { recursive: true });
		const { home, read } = makeHome(folder);
		prepare(project, home);
		// Read after `prepare`, so that what this writes itself doesn't count as a change.
		const before = read();
		const told: string[] = [];
		for (const level of ["warn", "error"] as const) {
			vi.spyOn(console, level).mockImplementation((message) => void told.push(String(message)));
		}
		// A run may reject or only warn; either way the reason ends up in `told`.
		await pack(project).catch((error) => told.push(String(error)));
		expect(told.join("\n")).toMatch(/outside the project|out of the project|inside the project/);
		expect(read()).toEqual(before);
		const game = join(project, "public/scene");
		// It may be one of the links.
		const isOwn = lstatSync(game, { throwIfNoEntry: false })?.isDirectory();
		expect(isOwn ? readTree(game).join("\n") : "").not.toContain("the user's");

		const uploaded: string[] = [];
		const storage = createServer(async (request, response) => {
			uploaded.push(await text(request));
			response.end();
		});
		// With port 0 the system picks a free one, which `endpoint` takes from the server's
		// address.
		await new Promise<void>((resolve) => storage.listen(0, "127.0.0.1", resolve));
		onTestFinished(() => void storage.close());
		const endpoint = `http://127.0.0.1:${(storage.address() as AddressInfo).port}`;
		const account = { endpoint, region: "here", accessKeyId: "me", secretAccessKey: "secret", rootKey: "game" };
		// `noPack` sends what the run above has left. The upload may succeed, but if it fails,
		// then for this reason only.
		await s3(project, { noPack: true, ...account }).catch((error) => expect(String(error)).toContain("out of the project"));
		expect(uploaded.join("\n")).not.toContain("the user's");
	},
);
