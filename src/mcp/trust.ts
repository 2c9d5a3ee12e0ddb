import { askForTrust } from "../project/load/trust.ts";
import { getProjectFolder } from "./project.ts";

/** Before any code of the project runs, the user is asked, as after a click. If the answer is no, the call fails. */
export async function requireTrust(): Promise<void> {
	if (!(await askForTrust(getProjectFolder()))) {
		throw new Error("The user has not trusted this project, so nothing of it runs.");
	}
}
