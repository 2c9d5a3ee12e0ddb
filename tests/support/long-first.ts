import { BaseSequencer, type TestSpecification } from "vitest/node";

/** They take long, though their files are small. */
const small = [
	"scripts/pack-korvale-packages.test.ts",
	"packages/korvale/src/draw/effects/screenEffects.page.test.ts",
	"packages/korvale/src/draw/imageTests/",
	"packages/korvale/src/draw/quads/particles.page.test.ts",
	"packages/korvale-materials/src/images.page.test.ts",
	"packages/korvale-editor-tools/src/effects/fields.page.test.ts",
	"src/editor/edits/random-saves.test.ts",
	"src/project/power-cut.test.ts",
	"src/project/random-steps.test.ts",
	"src/project/random-work.test.ts",
	"tests/hostile-projects.test.ts",
	"tests/new-project.test.ts",
	"tests/random-edits.test.ts",
	"tests/templates.test.ts",
	"tests/two-applications.test.ts",
	"tests/two-links.test.ts",
	"tests/unsaved-work.test.ts",
];

/** The runner begins with the largest files. Small ones that take long would come last, and all workers but one wait for them. */
export class LongFirst extends BaseSequencer {
	override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
		const sorted = await super.sort(files);
		const takesLong = ({ moduleId }: TestSpecification) => small.some((path) => moduleId.includes(`/${path}`));
		return [...new Set(sorted.map(({ project }) => project))].flatMap((project) => {
			const own = sorted.filter((file) => file.project === project);
			return [...own.filter(takesLong), ...own.filter((file) => !takesLong(file))];
		});
	}
}
