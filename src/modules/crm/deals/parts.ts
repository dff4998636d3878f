/** The form of a deal, which comes after its board. */
export { default as CustomFieldValues } from "@/modules/customFields/shared/CustomFieldValues.vue";
export { default as DealActivities } from "../activities/DealActivities.vue";
export { default as DealAttachments } from "./DealAttachments.vue";
export { default as DealCloseDialog } from "./DealCloseDialog.vue";
export { default as DealInsights } from "./DealInsights.vue";
export { default as DealInteractions } from "./DealInteractions.vue";
export { default as DealPipelineBar } from "./DealPipelineBar.vue";
export { default as DealQuotes } from "./DealQuotes.vue";
export { default as LigarMenu } from "@/modules/people/shared/LigarMenu.vue";
export { default as TagInput } from "@/core/tags/TagInput.vue";
