/** The form of a title, which comes after the list. */
export { default as TitleData } from "./TitleData.vue";
export { default as TitleLateCharges } from "./TitleLateCharges.vue";
export { default as TitlePayments } from "./TitlePayments.vue";
