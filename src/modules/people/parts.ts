/** The form of a person, which comes after the list. */
export { default as PersonAddress } from "./PersonAddress.vue";
export { default as PersonContact } from "./PersonContact.vue";
export { default as PersonData } from "./PersonData.vue";
export { default as PersonDependent } from "./PersonDependent.vue";
export { default as PersonIes } from "./PersonIes.vue";
export { default as PersonMore } from "./PersonMore.vue";
export { default as RoleCarrier } from "./RoleCarrier.vue";
export { default as RoleCustomer } from "./RoleCustomer.vue";
export { default as RoleDriver } from "./RoleDriver.vue";
export { default as RoleSeller } from "./RoleSeller.vue";
