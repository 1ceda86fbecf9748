export { structurallyEqual } from "@mivo/shared/values/equality";
