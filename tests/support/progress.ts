/** Stands in for src/project/progress.tsx where there is no page to show a dialog. */
export class SceneProgressComponent {
	step() {}
	setName() {}
	dispose() {}
}

export const showProgress = async (Type: new () => SceneProgressComponent) => new Type();
