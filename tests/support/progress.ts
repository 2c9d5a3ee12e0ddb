/** Stands in for src/project/progress.tsx where there is no page to show a dialog. */
const showDialog = async () => ({ step() {}, setName() {}, dispose() {} });

export {
	showDialog as showExportSceneProgressDialog,
	showDialog as showLoadSceneProgressDialog,
	showDialog as showSaveSceneProgressDialog,
};
