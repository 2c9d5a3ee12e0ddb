import { paths } from "desktop-shell/page";

/** Beside the project file: the scripts of coding agents, for as long as they work. Users never see it. */
export const agentDataDirectoryName = "agentdata";

const folderOf = (projectPath: string) => paths.dirname(projectPath.replaceAll("\\", "/"));

export const getAgentDataDirectory = (projectPath: string): string => paths.join(folderOf(projectPath), agentDataDirectoryName);
