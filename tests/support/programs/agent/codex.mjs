/*
 * Plays an agent that is set up by `-c` options, each a piece of TOML, and that shows its state in
 * the terminal's title. `read` merges the options, checks them and keeps an approval mode for each
 * tool. `report` has no hooks to call: its steps write a new title, and a timer turns the spinner
 * while the agent works.
 */
import { getDefaultEnvironment } from "@modelcontextprotocol/client/stdio";
import { parse } from "smol-toml";
import { checkKeys, isSince, readOptions, readSkills } from "./reading.mjs";

const serverSettings = "command args env env_vars startup_timeout_sec tool_timeout_sec default_tools_approval_mode tools".split(" ");
const spinner = "⠋⠙⠹⠸⠼⠴⠦⠧⠇⠏";

export const codex = {
	sayVersion: (version) => `codex-cli ${version}`,
	question: (tool) => [`Allow the server to run ${tool}? yes, no, always`],

	read(args, version) {
		// The two words come before the options and are cut off for `readOptions`.
		const resume = args[0] === "resume" && args[1] === "--last";
		// From this version on the option is required, and before it isn't among those accepted.
		const knowsDaemon = isSince(version, "0.158.0");
		const options = readOptions(args.slice(resume ? 2 : 0), ["-c"], knowsDaemon ? ["--no-daemon"] : []);
		if (knowsDaemon && !options["--no-daemon"]) {
			throw new Error("the shared server takes no -c");
		}
		// Later ones win over earlier ones; here all set something else.
		const settings = options["-c"].map((line) => parse(line));
		// The merge is shallow: two options that set parts of the same table would leave only the
		// later one's part.
		const { mcp_servers: servers, tui, developer_instructions: instructions, ...others } = Object.assign({}, ...settings);
		checkKeys(others, [], "-c");
		checkKeys(tui, ["terminal_title"], "tui");
		const [[, server]] = Object.entries(servers);
		checkKeys(server, serverSettings, "the server");
		if (!instructions.includes("mcp__korvale_editor__get_instructions")) {
			throw new Error("the model doesn't know of the editor");
		}
		// `env_vars` has names only; the values come from the agent's own environment and win over
		// `env`.
		const passed = server.env_vars.map((name) => [name, process.env[name]]);
		const modes = new Map(Object.entries(server.tools).map(([tool, { approval_mode: mode }]) => [tool, mode]));
		return {
			resume,
			server: {
				command: server.command,
				args: server.args,
				env: { ...getDefaultEnvironment(), ...server.env, ...Object.fromEntries(passed) },
			},
			title: tui.terminal_title,
			skills: readSkills(`${process.cwd()}/.agents/skills`),
			// A tool's own mode goes before the server's default, so `allow` works by setting it.
			mayRun: (tool) => (modes.get(tool) ?? server.default_tools_approval_mode) === "approve",
			allow: (tool) => modes.set(tool, "approve"),
		};
	},

	/** Only the title of its terminal tells what it does. */
	report({ title }) {
		let timer;
		// The setting chooses the parts and their order: activity and run-state give "⠋ Working".
		// At rest the activity is empty, and trimming leaves "Ready".
		const set = (activity, state) => {
			const parts = { activity, "run-state": state };
			process.stdout.write(
				`\x1b]0;${title
					.map((item) => parts[item])
					.join(" ")
					.trim()}\x07`,
			);
		};
		const show = (state, frames = "") => {
			// Otherwise the spinner of the last state would go on writing over the new title.
			clearInterval(timer);
			let frame = 0;
			set(frames[0] ?? "", state);
			if (frames) {
				// The first frame is already shown, so this begins with the second. Ten frames
				// make one turn a second.
				timer = setInterval(() => set(frames[++frame % frames.length], state), 100);
			}
		};
		const rest = () => show("Ready");
		return {
			rest,
			begin: () => show("Working", spinner),
			ask: () => show("[ ! ] Action Required"),
			used: () => show("Working", spinner),
			end: rest,
			fail: rest,
			leave() {
				// Stopped first, since a late tick would set the title again.
				clearInterval(timer);
				process.stdout.write("\x1b]0;\x07");
			},
		};
	},
};
