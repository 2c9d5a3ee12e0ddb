import { createRef, useEffect, useState } from "react";
import { toast } from "../../ui/toaster.tsx";
import { useRedraw } from "../../ui/use-redraw.ts";
import { DashboardProgressComponent } from "./progress.tsx";
import { ProjectRun, type RunProgress } from "./project-run.ts";

/** A notice that stays until the run ends or its server has a URL. */
function showProgress(name: string, tellFailure: (failure: string) => void): RunProgress {
	const view = createRef<DashboardProgressComponent>();
	const waiting: ((view: DashboardProgressComponent) => void)[] = [];
	// A notice is mounted a moment after it was requested.
	const whenMounted = (act: (view: DashboardProgressComponent) => void) => (view.current ? act(view.current) : waiting.push(act));
	const setView = (mounted: DashboardProgressComponent | null) => {
		view.current = mounted;
		for (const act of mounted ? waiting.splice(0) : []) {
			act(mounted!);
		}
	};
	const notice = toast(<DashboardProgressComponent name={name} ref={setView} />, {
		duration: Number.POSITIVE_INFINITY,
		dismissible: false,
	});
	return {
		setMessage: (message) => whenMounted((view) => view.setState({ message })),
		setProcess: (process) => whenMounted((view) => view.setProcess(process)),
		end(failure) {
			toast.dismiss(notice);
			if (failure) {
				tellFailure(failure);
			}
		},
	};
}

/** Shows the state of a project's runs. Each run removes the error of the previous one. */
function createNotices(name: string): () => RunProgress {
	let failureNotice: string | number | null = null;
	const tellFailure = (failure: string) => {
		failureNotice = toast.error(`${name} does not run`, {
			description: <div className="max-h-72 overflow-y-auto whitespace-pre-wrap break-words">{failure}</div>,
			// An installation takes minutes, and the user may be in another window when it fails.
			duration: Number.POSITIVE_INFINITY,
			closeButton: true,
		});
	};
	return () => {
		if (failureNotice !== null) {
			toast.dismiss(failureNotice);
			failureNotice = null;
		}
		return showProgress(name, tellFailure);
	};
}

/** The run of a project's card. It ends when the card is removed. */
export function useProjectRun(projectFile: string, name: string): ProjectRun {
	const redraw = useRedraw();
	const [run] = useState(() => new ProjectRun(projectFile, redraw, createNotices(name)));
	useEffect(() => () => run.dispose(), [run]);
	return run;
}
