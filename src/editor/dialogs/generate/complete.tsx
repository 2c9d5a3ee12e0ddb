/*
 * Shows how a generation ended: canceled, failed or completed, with the list of failures below. A
 * test reads the success text by pattern, so its quoted command and scene name must stay true for
 * the templates.
 */
import { Ban, CircleCheck, CircleX } from "lucide-react";

export interface GenerateOutcome {
	/** What could not be generated or uploaded. */
	failures: string[];
}

export function EditorGenerateCompleteComponent({ isCanceled, failures }: GenerateOutcome & { isCanceled: boolean }) {
	// Cancellation is checked first, so a canceled run that also has failures keeps the heading
	// "Canceled" and still lists them.
	const [Icon, classes, heading, text] = isCanceled
		? ([Ban, "text-muted-foreground", "Canceled", "The project generation was canceled."] as const)
		: failures.length > 0
			? ([CircleX, "text-danger", "Failed", "Some steps have failed."] as const)
			: ([
					CircleCheck,
					"text-success",
					"Completed",
					'The project has been successfully generated. To build its web pages, run "npm run build" in the terminal. The game begins with the scene that its code in "src" names: in new projects "example".',
				] as const);
	return (
		<div className="flex flex-col items-center gap-3 py-4 text-center">
			<Icon className={`size-16 ${classes}`} strokeWidth={1.5} />
			<div className="text-xl font-semibold">{heading}</div>
			<p className="text-muted-foreground">{text}</p>
			{failures.length > 0 && (
				<ul className="max-h-48 w-full overflow-y-auto text-left">
					{failures.map((failure) => (
						<li key={failure} className="break-words">
							{failure}
						</li>
					))}
				</ul>
			)}
		</div>
	);
}
