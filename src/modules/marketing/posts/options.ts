/**
 * Pairs stored values with their Portuguese labels for choosing a post's language and score goal.
 * Other code falls back to "pt-BR" and "engajamento", so those two values must stay in step with
 * it.
 */
export const languageOptions = [
  { value: "pt-BR", text: "Português (BR)" },
  { value: "en-US", text: "Inglês" },
  { value: "es-ES", text: "Espanhol" },
  { value: "fr-FR", text: "Francês" },
  { value: "it-IT", text: "Italiano" },
  { value: "de-DE", text: "Alemão" },
];

/** What a post's score measures. */
export const intelligenceGoalOptions = [
  { value: "engajamento", text: "Engajamento" },
  { value: "trafego", text: "Tráfego" },
  { value: "conversao", text: "Conversão" },
];
