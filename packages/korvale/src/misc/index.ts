export * from "./constants.ts";
export * from "./fieldSerializer.ts";
export * from "./observable.ts";
export * from "./plainRecord.ts";
export { GetPropertyByPath, SetPropertyByPath } from "./propertyPath.ts";
export * from "./registries.ts";
export * from "./tools.ts";
export * from "./uniqueId.ts";
export * from "./webRequest.ts";
