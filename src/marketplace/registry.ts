/*
 * Creates this window's providers on first use and supplies them with web requests, settings and
 * the means to sign in. Settings are split: tokens go to `secrets`, the rest to `localStorage`.
 * After a token is written or removed, the provider's id is posted to the other windows, which
 * then read its settings anew. A sign-in callback is handed to the providers, and its outcome goes
 * back to the main process.
 */
import { application, secrets, system } from "desktop-shell/page";
import { isRecord } from "../kinds/files/unread-values.ts";
import { reasonOf } from "../tools/reason.ts";
import { askWeb } from "../tools/web/ask-web.ts";
import { askMainProcess, onWindowMessage, sendToMainProcess } from "../tools/window-messages.ts";
import { toast } from "../ui/toaster.tsx";
import { type MarketplaceProvider, type ProviderContext, readServiceUrls } from "./provider.ts";
import { AmbientCGProvider } from "./providers/ambientcg.ts";
import { PolyHavenProvider } from "./providers/polyhaven.ts";
import { SketchfabProvider } from "./providers/sketchfab.ts";

/** In the order in which users see them. */
const classes = [AmbientCGProvider, PolyHavenProvider, SketchfabProvider];

const storageKey = (providerId: string) => `marketplace-setting-${providerId}`;
const secretName = (providerId: string) => `marketplace-${providerId}-token`;

let channel: BroadcastChannel | null = null;
/** Tells other windows of changed settings, which all windows share. */
const getChannel = () => (channel ??= new BroadcastChannel("marketplace-settings"));

function readStored(providerId: string): Record<string, unknown> {
	try {
		const stored: unknown = JSON.parse(localStorage.getItem(storageKey(providerId)) ?? "{}");
		// Valid JSON such as `5` isn't a set of settings either and counts as empty.
		return isRecord(stored) ? stored : {};
	} catch {
		return {}; // damaged settings are ignored
	}
}

/** The token is secret, so it is kept in the system's protected storage. All other settings are in the windows' own storage. */
async function writeToken(providerId: string, token: unknown): Promise<void> {
	const name = secretName(providerId);
	try {
		// An empty or missing token removes the stored one, which is how signing out works.
		await (typeof token === "string" && token ? secrets.write(name, token) : secrets.remove(name));
	} catch (error) {
		toast.warning("The sign-in can't be stored", { description: reasonOf(error) });
	}
	// Posted after the wait, so that other windows don't read the old token. The posting channel
	// doesn't receive its own message.
	getChannel().postMessage(providerId);
}

const settings: ProviderContext["settings"] = {
	read(providerId) {
		const { token: misplaced, ...others } = readStored(providerId);
		// A token found among the plain settings is moved: `write` stores the others without it
		// and passes it to `secrets`.
		if (misplaced !== undefined) {
			settings.write(providerId, { ...others, token: misplaced });
		}
		// The moved token is used directly, since writing it may not have finished yet.
		const token = misplaced ?? secrets.read(secretName(providerId));
		return token ? { ...others, token } : others;
	},
	// Replaces everything, so callers must pass the complete settings; leaving out the token
	// deletes it.
	write(providerId, { token, ...others }) {
		localStorage.setItem(storageKey(providerId), JSON.stringify(others));
		void writeToken(providerId, token);
	},
};

let providers: readonly MarketplaceProvider[] | null = null;

function createProviders(): readonly MarketplaceProvider[] {
	const context: ProviderContext = {
		getJson: (url, headers) => askWeb("getJson", { url, headers }),
		urls: readServiceUrls(application.env["MARKETPLACES"]),
		settings,
		signIn: {
			clientIds: { sketchfab: application.env["SKETCHFAB_CLIENT_ID"] ?? "" },
			listen: (state) => askMainProcess("main:start-sign-in-listener", state),
			openUrl: system.openUrl,
		},
	};
	return classes.map((Provider) => new Provider(context));
}

/** The page in the browser waits for the result. */
function finishSignIn(url: string): void {
	try {
		// The first provider that throws ends the loop, and its reason is shown here and sent to
		// the main process.
		for (const provider of getProviders()) {
			provider.finishSignIn?.(url);
		}
		sendToMainProcess("main:sign-in-ended", null);
	} catch (error) {
		toast.error("Nobody was signed in", { description: reasonOf(error) });
		sendToMainProcess("main:sign-in-ended", reasonOf(error));
	}
}

/** The providers of this window, created when they are first needed. */
export function getProviders(): readonly MarketplaceProvider[] {
	// The handlers are registered together with the providers, so later calls don't add a second
	// set.
	if (!providers) {
		providers = createProviders();
		onWindowMessage("sign-in:callback", finishSignIn);
		getChannel().onmessage = ({ data }) => providers!.find(({ id }) => id === data)?.readSettingsAnew();
	}
	return providers;
}
