import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { StorageBackup } from "./storage-backup.ts";

let folder: string;

beforeEach(() => {
	folder = mkdtempSync(join(tmpdir(), "settings-"));
});

afterEach(() => rmSync(folder, { recursive: true }));

const read = () => JSON.parse(readFileSync(join(folder, "storage.json"), "utf8"));

test("two computers change the same settings, and drop nothing that the other one has added", async () => {
	writeFileSync(join(folder, "storage.json"), JSON.stringify({ projects: '[{"path":"/old"},{"path":"/town"}]', theme: "dark" }));
	const [one, two] = [new StorageBackup(folder, true), new StorageBackup(folder, true)];
	one.change({ projects: '[{"path":"/town"},{"path":"/one"}]', theme: "light" });
	await one.flush();
	two.change({ projects: '[{"path":"/old"},{"path":"/town"},{"path":"/two"}]', terminal: "bash" });
	await two.flush();
	one.change({ projects: '[{"path":"/town"},{"path":"/one"},{"path":"/three"}]' });
	await one.flush();
	const { projects, ...others } = read();
	expect(JSON.parse(projects).map(({ path }: { path: string }) => path)).toEqual(["/town", "/one", "/two", "/three"]);
	expect(others).toEqual({ theme: "light", terminal: "bash" });
});

test("the file is only for its user, and a damaged one is replaced by all that is known", async () => {
	const backup = new StorageBackup(folder);
	backup.change({ theme: "dark", terminal: "bash" });
	await backup.flush();
	expect(statSync(join(folder, "storage.json")).mode & 0o077).toBe(0);
	writeFileSync(join(folder, "storage.json"), '{"theme":');
	backup.change({ terminal: null });
	await backup.flush();
	expect(read()).toEqual({ theme: "dark" });
});
