import { execFileSync } from "node:child_process";
import { chmodSync, existsSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { dirname, join } from "node:path";
import { NodeMaterial, NullEngine, Scene } from "korvale";
import { expect, onTestFinished, test } from "vitest";
import { TestApplication } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { letterAsStl } from "./support/letter-f.ts";
import { makeExr, makeHdr } from "./support/panoramas.ts";
import { readMiddle } from "./support/read-middle.ts";
import { Viewport } from "./support/viewport.ts";

/** Answers every URL with the same text, by https. The file holds the certificate that the application has to believe. */
async function serveSecurely(folder: string, text: string): Promise<{ url: string; certificate: string; asked: string[] }> {
	const [key, certificate] = [join(folder, "key.pem"), join(folder, "certificate.pem")];
	const subject = ["-subj", "/CN=localhost", "-addext", "subjectAltName=DNS:localhost"];
	// The certificate signs itself, so the same file serves the server as its identity and the
	// application as the authority to believe. It names localhost as an alternative name, which
	// clients compare with the host of the URL. Without "-nodes" the key would be encrypted and
	// openssl would ask for a passphrase.
	execFileSync(
		"openssl",
		["req", "-x509", "-newkey", "rsa:2048", "-nodes", "-days", "2", ...subject, "-keyout", key, "-out", certificate],
		{
			stdio: "ignore",
		},
	);
	const asked: string[] = [];
	const server = createServer({ key: readFileSync(key), cert: readFileSync(certificate) }, (request, response) => {
		asked.push(request.url!);
		response.end(text);
	});
	// Port 0 lets the system pick a free one, so the URL can only be put together after listening
	// has begun.
	await new Promise<void>((resolve) => server.listen(0, "localhost", resolve));
	onTestFinished(() => void server.close());
	return { url: `https://localhost:${(server.address() as AddressInfo).port}/shared`, certificate, asked };
}

test("skies become environments, shared materials are taken over, menus find their pictures, and closed viewers leave nothing", async () => {
	const application = new TestApplication();
	const projectFile = application.copyFixture("every-kind");
	const assets = join(dirname(projectFile), "assets");
	writeFileSync(join(assets, "a letter.stl"), letterAsStl(1));
	for (const [name, make] of Object.entries({ "a sky.hdr": makeHdr, "a sky.exr": makeExr })) {
		// One color in every direction, so the reflection doesn't depend on how a format or a
		// conversion turns the sky.
		writeFileSync(
			join(assets, name),
			make(32, 16, () => [1, 0.5, 0]),
		);
	}
	const image = { className: "Image", name: "picture", source: "assets/wood.png", width: "100%", height: "100%", stretch: "fill" };
	const root = { className: "Container", name: "root", width: "100%", height: "100%", children: [image] };
	writeFileSync(join(assets, "a menu.gui"), JSON.stringify({ name: "Menu", uniqueId: 4711, guiType: "fullscreen", content: { root } }));
	const shown = join(application.folder, "shown");
	// Takes the place of the system's program and writes its arguments to a file, one on each
	// line.
	writeFileSync(join(application.dialogs.programs, "dbus-send"), `#!/bin/sh\nprintf '%s\\n' "$@" > "${shown}"\n`);
	chmodSync(join(application.dialogs.programs, "dbus-send"), 0o755);
	// The null engine draws nothing, which is enough to serialize a material without a graphics
	// card.
	const shared = new NodeMaterial("Velvet", new Scene(new NullEngine()));
	shared.setToDefault();
	const service = await serveSecurely(application.folder, JSON.stringify(shared.serialize()));
	await application.start({ args: [projectFile], env: { MATERIAL_SNIPPETS: service.url, NODE_EXTRA_CA_CERTS: service.certificate } });
	const window = await application.editor(projectFile);
	const { page } = window;
	const browser = new AssetsBrowser(window);
	await window.sees("Scene loaded and editor is ready.");
	await browser.browse("assets");
	const viewport = await Viewport.of(window);

	await window.choose(browser.cell("a sky.hdr"), "Show in Explorer");
	await expect.poll(() => existsSync(shown) && readFileSync(shown, "utf8")).toContain("/assets/a%20sky.hdr");

	await browser.choose("Add", "Node Material From Snippet...");
	await page.getByPlaceholder("Value...").fill("A1/2");
	await window.click("Continue");
	await browser.cell("Velvet.material").waitFor();
	// The slash of "A1/2" belongs to the value and is sent as %2F; unescaped it would ask for
	// another path. The list also shows that there was just one request.
	expect(service.asked).toEqual(["/shared/A1%2F2"]);

	for (const name of ["a sky.hdr", "a sky.exr"]) {
		await window.choose(browser.cell(name), "Convert to .env");
		await browser.cell(`${name}.env`).waitFor();
	}
	await window.choose(browser.cell("a letter.stl"), "Convert to .korvale");
	await browser.cell("a letter.stl.korvale").locator("img").waitFor({ timeout: 60_000 });

	const dialog = page.getByRole("alertdialog");
	// Opens a sky in the viewer, waits for loading to end and for a bright middle, and returns
	// that color in steps of four: 200 and 201 both give 50, so tiny differences between formats
	// don't count.
	const readMirror = async (name: string) => {
		await browser.cell(name).dblclick();
		await dialog.getByRole("progressbar").waitFor({ state: "detached" });
		// Until the sphere is there.
		await expect.poll(async () => (await readMiddle(await dialog.locator("canvas").screenshot()))[0]!).toBeGreaterThan(120);
		const color = await readMiddle(await dialog.locator("canvas").screenshot());
		await window.click("Continue");
		return color.map((value) => Math.round(value / 4));
	};
	const colors = [];
	for (const name of ["a sky.hdr", "a sky.hdr.env", "a sky.exr"]) {
		colors.push(await readMirror(name));
	}
	expect(colors).toEqual(Array(3).fill(colors[0]));

	// Closed at every moment of loading.
	const session = await page.context().newCDPSession(page);
	// Garbage is collected before measuring, so that only what is still referenced counts.
	const getMegabytes = async () => {
		await session.send("HeapProfiler.collectGarbage");
		return (await session.send("Runtime.getHeapUsage")).usedSize / 1e6;
	};
	const before = await getMegabytes();
	for (let closed = 0; closed < 10; closed++) {
		await browser.cell("a letter.stl").dispatchEvent("dblclick");
		await dialog.getByText("Continue").waitFor();
		// The pauses are 0, 150, 300, 450 and 600 ms, each of them twice in the ten rounds.
		await page.waitForTimeout((closed % 5) * 150);
		await dialog.getByText("Continue").dispatchEvent("click");
		await dialog.waitFor({ state: "detached" });
	}
	// Ten viewers together may leave less than 5 MB behind. It is polled, since some things are
	// only released a while after closing.
	await expect.poll(getMegabytes).toBeLessThan(before + 5);

	await viewport.dropAssets([0, 0, 0], join(assets, "a menu.gui"));
	await page.getByTestId("graph").getByText("Menu", { exact: true }).waitFor();
	const wood = [130, 90, 50];
	const canvas = page.getByTestId("preview").locator("canvas").first();
	await expect
		.poll(async () => {
			const color = await readMiddle(await canvas.screenshot());
			// The largest distance of a channel from the expected color: [135, 88, 50] against
			// [130, 90, 50] gives 5, which is below the limit of 12.
			return Math.max(...color.map((value, index) => Math.abs(value - wood[index]!)));
		})
		.toBeLessThan(12);
});
