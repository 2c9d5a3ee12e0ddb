import { askForTrust } from "../project/load/trust.ts";
import { getProjectFolder } from "./project.ts";

/** Before anything of the project runs, the user is asked as for a click. His no fails the call. */
export async function requireTrust(): Promise<void> {
	if (!(await askForTrust(getProjectFolder()))) {
		throw new Error("The user has not trusted this project, so nothing of it runs.");
	}
}
