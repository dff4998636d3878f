export { default as AgentCloneWizard } from "./AgentCloneWizard.vue";
export { default as AgentForm } from "./AgentForm.vue";
export { default as AgentTestChat } from "./AgentTestChat.vue";
