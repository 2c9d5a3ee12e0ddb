/*
 * Keeps named secrets in the protected storage of the system, with a map in memory in front of it.
 * The handlers of `createSecrets` update the map first and then turn to the vault that `findVault`
 * picks for the platform. The vaults start system programs through a shared `run`, which reports
 * failure as null. Where there is no vault, the map alone serves the session.
 */
import { promises as fs } from "node:fs";
import { join } from "node:path";
import type { ProcessReaper } from "../process-reaper.ts";
import { Child } from "./child.ts";
import { windowsProgram } from "./dialog-programs.ts";
import { findProgram } from "./find-program.ts";
import type { HandlersOf } from "./handlers.ts";

/** The system's storage for secrets, encrypted with the user's key. Secrets are passed through pipes, never as arguments. */
interface Vault {
	/**
	 * Null for an unknown name, and also when the program failed.
	 */
	read(name: string): Promise<string | null>;
	write(name: string, secret: string): Promise<void>;
	/**
	 * A program that fails here doesn't cause a rejection, which is why `secrets.remove` reads the
	 * name again afterwards.
	 */
	remove(name: string): Promise<void>;
}

/** Milliseconds. If the key ring is locked, the system asks the user first. */
const patience = 60_000;

/**
 * `input` goes to the program's standard input, which other processes can't see in its command
 * line.
 */
type Run = (program: string, args: string[], input?: string) => Promise<string | null>;

/** Null when the program failed. */
const createRun =
	(reaper: ProcessReaper): Run =>
	async (program, args, input) => {
		const { code, stdout } = await new Child(reaper, program, args, { env: process.env, input, timeout: patience }).result;
		return code === 0 ? stdout : null;
	};

/**
 * Turns a failed run into an error. An empty output is a success, since programs that store
 * something may print nothing.
 */
async function must(result: Promise<string | null>): Promise<void> {
	if ((await result) === null) {
		throw new Error("The system's protected storage is not available.");
	}
}

function secretService(run: Run, service: string): Vault {
	// Storing, looking up and clearing must use the same pairs, or an entry would not be found
	// again. The label is only for display.
	const attributes = (name: string) => ["service", service, "name", name];
	return {
		read: (name) => run("secret-tool", ["lookup", ...attributes(name)]),
		write: (name, secret) => must(run("secret-tool", ["store", `--label=${service}: ${name}`, ...attributes(name)], secret)),
		remove: (name) => run("secret-tool", ["clear", ...attributes(name)]).then(() => {}),
	};
}

function keychain(run: Run, service: string): Vault {
	const program = "/usr/bin/security";
	// With `-i`, the program splits the line into words itself, so a name such as `a"b` has to be
	// sent as `"a\"b"`.
	const quote = (text: string) => `"${text.replace(/["\\]/g, "\\$&")}"`;
	const item = (name: string) => ["-s", service, "-a", name];
	return {
		// Encoded as base64, because the keychain prints other characters in its own format.
		read: async (name) => {
			const text = await run(program, ["find-generic-password", ...item(name), "-w"]);
			return text && Buffer.from(text.trim(), "base64").toString();
		},
		write: (name, secret) => {
			const value = Buffer.from(secret).toString("base64");
			// `-U` updates an existing item, where adding would otherwise fail. The value needs no
			// quotes, because base64 has neither spaces nor quotes.
			const command = ["add-generic-password", "-U", ...item(name).map(quote), "-w", value].join(" ");
			return must(run(program, ["-i"], `${command}\n`));
		},
		remove: (name) => run(program, ["delete-generic-password", ...item(name)]).then(() => {}),
	};
}

/** Windows encrypts with the account's key. The result is stored in a file. */
function encryptedFiles(run: Run, folder: string): Vault {
	// Hex digits make any name a valid file name and keep names apart that differ only in case:
	// `shop` becomes `73686f70.secret`.
	const fileOf = (name: string) => join(folder, `${Buffer.from(name).toString("hex")}.secret`);
	const powerShell = (script: string, input: string) =>
		run(windowsProgram("WindowsPowerShell/v1.0/powershell.exe"), ["-NoProfile", "-Command", script], input);
	return {
		read: async (name) => {
			// Without a file, PowerShell isn't started at all.
			const text = await fs.readFile(fileOf(name), "utf8").catch(() => null);
			const script =
				"$s = [Console]::In.ReadToEnd() | ConvertTo-SecureString; (New-Object PSCredential 'x', $s).GetNetworkCredential().Password";
			const found = text && (await powerShell(script, text));
			return found && Buffer.from(found.trim(), "base64").toString();
		},
		write: async (name, secret) => {
			const script = "ConvertTo-SecureString ([Console]::In.ReadToEnd()) -AsPlainText -Force | ConvertFrom-SecureString";
			// Base64 is plain ASCII, so the encoding of the console can't change the secret on its
			// way.
			const text = await powerShell(script, Buffer.from(secret).toString("base64"));
			// Has to come before the file is written: after a failure, the previous file stays as
			// it was.
			await must(Promise.resolve(text));
			await fs.mkdir(folder, { recursive: true });
			await fs.writeFile(fileOf(name), text!.trim());
		},
		remove: (name) => fs.rm(fileOf(name), { force: true }),
	};
}

function findVault(run: Run, service: string, profileFolder: string): Vault | undefined {
	if (process.platform === "darwin") {
		return keychain(run, service);
	}
	if (process.platform === "win32") {
		return encryptedFiles(run, join(profileFolder, "secrets"));
	}
	return findProgram("secret-tool") ? secretService(run, service) : undefined;
}

/** Without protected storage, secrets are kept in memory until the application ends. */
export function createSecrets(reaper: ProcessReaper, service: string, profileFolder: string): HandlersOf<"secrets"> {
	const run = createRun(reaper);
	// Null means that a name is known to have no secret. A name that isn't in the map hasn't been
	// looked up yet.
	const known = new Map<string, string | null>();
	const vault = () => findVault(run, service, profileFolder);
	return {
		"secrets.read": async (_, name) => {
			if (!known.has(name)) {
				known.set(name, (await vault()?.read(name)) ?? null);
			}
			return known.get(name) ?? null;
		},
		"secrets.write": async (_, name, secret) => {
			// Set before the vault is asked, so that reads already get the new value meanwhile,
			// and still do if writing fails.
			known.set(name, secret);
			await vault()
				?.write(name, secret)
				.catch(() =>
					console.warn("A credential is only kept for this session: it could not be written to the system's protected storage."),
				);
		},
		"secrets.remove": async (_, name) => {
			// The name isn't deleted from the map, because the next read would then ask the vault
			// and could bring back a secret that wasn't removed.
			known.set(name, null);
			await vault()?.remove(name);
			// Asks the vault itself, as `known` would just answer null.
			if (await vault()?.read(name)) {
				console.error("A credential could not be removed from the system's protected storage. The next start finds it again.");
			}
		},
	};
}
