/** What a new password must hold; the form shows it and the gateway insists on it. */
const rules: [text: string, pattern: RegExp][] = [
  ["Mínimo de 8 caracteres", /^[^]{8}/],
  ["Uma letra minúscula", /[a-z]/],
  ["Uma letra maiúscula", /[A-Z]/],
  ["Um número", /[0-9]/],
];

interface PasswordRule {
  text: string;
  isMet: boolean;
}

export const passwordRules = (password: string): PasswordRule[] =>
  rules.map(([text, pattern]) => ({ text, isMet: pattern.test(password) }));

/** The first rule that a password breaks, as a sentence; nothing for a valid one. */
export function passwordFault(password: string): string | undefined {
  const missing = passwordRules(password).find(({ isMet }) => !isMet);
  return missing && `A senha precisa ter: ${missing.text.toLowerCase()}.`;
}
