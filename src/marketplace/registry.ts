import { application, secrets, system } from "desktop-shell/page";
import { reasonOf } from "../tools/reason.ts";
import { askMainProcess, onWindowMessage } from "../tools/window-messages.ts";
import { toast } from "../ui/toaster.tsx";
import type { MarketplaceProvider, SettingsStore, Web } from "./provider.ts";
import { AmbientCGProvider } from "./providers/ambientcg.ts";
import { PolyHavenProvider } from "./providers/polyhaven.ts";
import { SketchfabProvider } from "./providers/sketchfab.ts";
import { askWeb } from "./web-thread.ts";

const web: Web = { getJson: (url, headers) => askWeb({ kind: "json", url, headers }) };

const secretName = (providerId: string) => `marketplace-${providerId}-token`;

/** The token is a secret of the user: it lies in the system's protected storage, everything else in the window's. */
const store: SettingsStore = {
	read(providerId) {
		let settings: Record<string, unknown> = {};
		try {
			settings = JSON.parse(localStorage.getItem(`marketplace-setting-${providerId}`) ?? "{}") ?? {};
		} catch {
			// Damaged settings are none.
		}
		const token = secrets.read(secretName(providerId));
		return token ? { ...settings, token } : settings;
	},
	write(providerId, { token, ...settings }) {
		localStorage.setItem(`marketplace-setting-${providerId}`, JSON.stringify(settings));
		const name = secretName(providerId);
		const done = typeof token === "string" && token !== "" ? secrets.write(name, token) : secrets.remove(name);
		done.catch((error) => toast.warning("The sign-in can't be kept", { description: reasonOf(error) }));
	},
};

let providers: readonly MarketplaceProvider[] | null = null;

/** Those of this window, made when somebody first asks for them. */
export function getProviders(): readonly MarketplaceProvider[] {
	if (!providers) {
		const addresses: Record<string, string> = JSON.parse(application.env["MARKETPLACES"] || "{}");
		const sketchfab = new SketchfabProvider(web, addresses["sketchfab"] ?? "", store, {
			clientId: application.env["SKETCHFAB_CLIENT_ID"] ?? "",
			site: addresses["sketchfabSite"] ?? "",
			window: { listen: () => askMainProcess("main:start-sign-in-listener"), openUrl: system.openUrl },
		});
		onWindowMessage("sign-in:callback", (address) => {
			try {
				sketchfab.finishSignIn(address);
			} catch (error) {
				toast.error("Nobody was signed in", { description: reasonOf(error) });
			}
		});
		providers = [
			new AmbientCGProvider(web, addresses["ambientcg"] ?? "", store),
			new PolyHavenProvider(web, addresses["polyhaven"] ?? "", store, addresses["polyhavenPictures"] ?? ""),
			sketchfab,
		];
	}
	return providers;
}
