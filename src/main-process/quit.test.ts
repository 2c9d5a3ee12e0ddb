/*
 * Checks when quitApplication may end the application and when a window keeps it running. Each
 * test builds an application with one scene window, which answers from a list, and one project
 * window, which agrees or refuses to close. The mocks `quit` and `showMessageBox` are shared, so
 * their recorded calls carry over from test to test unless they are cleared.
 */
import type { Shell, ShellWindow } from "desktop-shell/main";
import { expect, test, vi } from "vitest";
import { createApplication } from "./application.ts";
import { quitApplication } from "./quit.ts";
import { answerClosing, noteKeepingWork } from "./windows/close-question.ts";

vi.mock("node:timers/promises", () => ({ setTimeout: async (_: number, value: unknown) => value })); // nobody waits

/**
 * Never resolves, so code that awaits it stops there, as it would when the process ends.
 */
const quit = vi.fn(() => new Promise<void>(() => {})); // the process would end

const showMessageBox = vi.fn(async () => 1);

/** A window of a scene, whose page gives these answers, and that of its project. */
function open(answers: (boolean | null)[], closeProject: () => boolean) {
	// Takes one answer per "window:closing". Once the list is empty the page stays silent, like
	// one that hangs. Other messages are only recorded.
	const send = vi.fn((name: string) => void (name === "window:closing" && answers.length > 0 && answerClosing(scene, answers.shift()!)));
	const scene = { closed: false, isWaiting: false, focus() {}, once: () => new Promise(() => {}), send } as unknown as ShellWindow;
	noteKeepingWork(scene, true);
	const project = { close: async () => closeProject() } as unknown as ShellWindow;
	const application = createApplication({ windows: () => [scene, project], quit, showMessageBox } as unknown as Shell, {} as never, "");
	application.editorWindows.push(project);
	return { application, scene, send };
}

test.each([null, true])(
	"what was built in a scene's window while the project's window asked is asked about, too; saved before: %s",
	async (first) => {
		const answers = [first, false];
		const { application } = open(answers, () => true);
		await quitApplication(application);
		// An empty list proves that the scene was asked twice. The second answer, false, stops the
		// quitting.
		expect(answers).toEqual([]);
		expect(quit).not.toHaveBeenCalled();
	},
);

test("a scene's window goes on when the user changes their mind in the project's window, and not otherwise", async () => {
	const { application, send } = open([true], () => false);
	await quitApplication(application);
	expect(send).toHaveBeenLastCalledWith("window:stays");
	expect(quit).not.toHaveBeenCalled();

	const { application: other } = open([true, true], () => true);
	// Not awaited, because the mocked `quit` never resolves.
	void quitApplication(other);
	await vi.waitFor(() => expect(quit).toHaveBeenCalled());
});

test("a scene's window that hangs isn't lost without a question", async () => {
	// The previous test ended with a call of `quit`, which would make the last expectation fail.
	quit.mockClear();
	await quitApplication(open([], () => true).application);
	expect(showMessageBox).toHaveBeenCalledWith(expect.objectContaining({ message: expect.stringContaining("isn't saved is lost") }));
	expect(quit).not.toHaveBeenCalled();
});

test("a scene's window that shows a dialog of the system isn't taken for one that hangs, however long that is open", async () => {
	showMessageBox.mockClear();
	const { application, scene } = open([], () => true);
	let looks = 0;
	const isWaiting = () => {
		// True for looks 1 to 99. Look 100 gives the answer and returns false, so a count of
		// exactly 100 shows that the waiting went on until then and stopped at once.
		const isOpen = ++looks < 100;
		isOpen || answerClosing(scene, false);
		return isOpen;
	};
	Object.defineProperty(scene, "isWaiting", { get: isWaiting });
	await quitApplication(application);
	expect(looks).toBe(100);
	expect(showMessageBox).not.toHaveBeenCalled();
});
