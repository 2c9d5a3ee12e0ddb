import { createRef, useEffect, useState } from "react";
import { toast } from "sonner";
import { useRedraw } from "../../ui/use-redraw.ts";
import { DashboardProgressComponent } from "./progress.tsx";
import { ProjectRun, type RunProgress } from "./project-run.ts";

/** A notice that stays until the run ends or its server has an address. */
function showProgress(projectFile: string, name: string): RunProgress {
	const failureNotice = `${projectFile} does not run`;
	toast.dismiss(failureNotice);
	const view = createRef<DashboardProgressComponent>();
	const waiting: ((view: DashboardProgressComponent) => void)[] = [];
	// Notices are mounted a moment after they were asked for.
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
				toast.error(`${name} does not run`, {
					id: failureNotice,
					description: <div className="max-h-72 overflow-y-auto whitespace-pre-wrap break-words">{failure}</div>,
					// An installation takes minutes, and its user may be elsewhere when it fails.
					duration: Number.POSITIVE_INFINITY,
					closeButton: true,
				});
			}
		},
	};
}

/** The run of a project's card. It ends with the card. */
export function useProjectRun(projectFile: string, name: string): ProjectRun {
	const redraw = useRedraw();
	const [run] = useState(() => new ProjectRun(projectFile, redraw, () => showProgress(projectFile, name)));
	useEffect(() => () => run.dispose(), [run]);
	return run;
}
