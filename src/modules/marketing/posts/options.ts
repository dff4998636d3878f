export const languageOptions = [
  { value: "pt-BR", text: "Portugues (BR)" },
  { value: "en-US", text: "Ingles" },
  { value: "es-ES", text: "Espanhol" },
  { value: "fr-FR", text: "Frances" },
  { value: "it-IT", text: "Italiano" },
  { value: "de-DE", text: "Alemao" },
];

/** What a post's score measures. */
export const intelligenceGoalOptions = [
  { value: "engajamento", text: "Engajamento" },
  { value: "trafego", text: "Tráfego" },
  { value: "conversao", text: "Conversão" },
];
