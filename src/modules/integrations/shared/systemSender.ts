/** The system's own e-mail account, from which companies without one of their own send. */
export const SYSTEM_SENDER = { id: "system_smtp", name: "E-mail do sistema" };
