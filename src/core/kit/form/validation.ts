/** A check that screens ask of a field. Every member is optional; one entry can yield several rules. */
export interface RuleEntry {
  required?: boolean;
  email?: boolean;
  regex?: RegExp;
  /** The error message, or the empty text (or anything but false) for a valid value. */
  onValidate?: (value: never) => unknown;
  min?: number | string;
  max?: number | string;
  numeric?: boolean;
  /** "number": as `numeric`. Any other: the entry is a finished rule and is used as it stands. */
  type?: string;
  message?: string;
  fieldName?: string;
  trigger?: string;
  requiredValid?: boolean;
  pattern?: RegExp | string;
  validationCallback?: (options: { value: unknown }) => boolean;
}

export type Validations = RuleEntry[] | Record<string, RuleEntry>;

/** A finished rule. `check` answers the message to show, true for a valid value, false for the rule's own message. */
export interface Rule {
  type: string;
  message?: string;
  pattern?: RegExp | string;
  check?: (value: unknown) => string | boolean;
  validationCallback?: (options: { value: unknown }) => boolean;
}

export interface ValidationError {
  campo: string;
  mensagens: string[];
}

export interface ValidationResult {
  isValid: boolean;
  errors: ValidationError[];
}

const EMAIL = /^[a-zA-Z0-9._%+-]+@[a-zA-Z0-9.-]+\.[a-zA-Z]{2,}$/;

/** Whether there is a value: blank texts and empty lists are none, but 0 and false are. */
export const isPresent = (value: unknown): boolean =>
  value != null && (Array.isArray(value) ? value.length > 0 : typeof value !== "string" || value.trim() !== "");

const isGiven = (bound: unknown) => bound != null && bound !== "";

export const validationSubject = (entry: RuleEntry, caption?: string): string => {
  const name = entry.fieldName || caption;
  return name ? `O campo ${name}` : "Esse campo";
};

export function entriesOf(validations: Validations | undefined | null): RuleEntry[] {
  const entries = Array.isArray(validations) ? validations : Object.values(validations ?? {});
  return entries.filter((entry) => typeof entry === "object" && entry !== null);
}

const isNumeric = (entry: RuleEntry) => entry.type === "number" || entry.numeric === true;

export function boundsMessage(subject: string, entry: RuleEntry, numeric: boolean): string {
  const [min, max] = [entry.min, entry.max].map((bound) =>
    isGiven(bound) ? String(bound).replace(".", ",") : undefined,
  );
  const unit = numeric ? "" : " caracteres";
  if (isGiven(min) && isGiven(max)) return `${subject} deve ${numeric ? "estar" : "ter"} entre ${min} e ${max}${unit}`;
  if (isGiven(min)) return `${subject} deve ${numeric ? "ser maior ou igual a" : "ter pelo menos"} ${min}${unit}`;
  if (isGiven(max)) return `${subject} deve ${numeric ? "ser menor ou igual a" : "ter no máximo"} ${max}${unit}`;
  return `${subject} deve ser numérico`;
}

const within = (amount: number, { min, max }: RuleEntry) =>
  !Number.isNaN(amount) && !(isGiven(min) && amount < Number(min)) && !(isGiven(max) && amount > Number(max));

function rulesOf(entry: RuleEntry, caption?: string): Rule[] {
  const { trigger: _trigger, ...finished } = entry;
  if (entry.type && entry.type !== "number") return [finished as Rule];

  const subject = validationSubject(entry, caption);
  const { message, onValidate } = entry;
  const rules: Rule[] = [];
  if (entry.required) rules.push({ type: "required", message: message || `${subject} é obrigatório` });
  if (entry.email) rules.push({ type: "email", message: message || "Email inválido" });
  if (entry.regex) {
    rules.push({ type: "pattern", pattern: entry.regex, message: message || `${subject} está em formato inválido` });
  }
  if (typeof onValidate === "function") {
    rules.push({
      type: "custom",
      message: message || `${subject} é inválido`,
      check: (value) => {
        const answer = onValidate(value as never);
        return typeof answer === "string" ? answer || true : answer !== false;
      },
    });
  }
  if (isNumeric(entry)) {
    rules.push({
      type: "custom",
      message: message || boundsMessage(subject, entry, true),
      check: (value) => within(Number(value), entry),
    });
  } else if (isGiven(entry.min) || isGiven(entry.max)) {
    rules.push({
      type: "custom",
      message: message || boundsMessage(subject, entry, false),
      check: (value) => within(Array.isArray(value) ? value.length : String(value).length, entry),
    });
  }
  return rules;
}

export const buildValidationRules = (validations?: Validations | null, caption?: string): Rule[] =>
  entriesOf(validations).flatMap((entry) => rulesOf(entry, caption));

const matches = (value: unknown, pattern: RegExp | string) =>
  // Remove the flags "g" and "y", with which a pattern remembers the end of its last match.
  new RegExp(pattern, pattern instanceof RegExp ? pattern.flags.replace(/[gy]/g, "") : "").test(String(value));

/** The message when the value breaks the rule. Only a required rule minds a missing value. */
function brokenMessage(rule: Rule, value: unknown): string | undefined {
  const required = rule.type === "required";
  const message = rule.message || `Esse campo é ${required ? "obrigatório" : "inválido"}`;
  if (!isPresent(value)) return required ? message : undefined;
  let answer: string | boolean = true;
  if (rule.type === "email") answer = matches(value, EMAIL);
  else if (rule.type === "pattern" && rule.pattern) answer = matches(value, rule.pattern);
  else if (rule.type === "numeric") answer = !Number.isNaN(Number(value));
  else if (rule.check) answer = rule.check(value);
  else if (rule.validationCallback) answer = rule.validationCallback({ value });
  return answer === true ? undefined : answer || message;
}

/** The messages of the broken rules; empty for a valid value. */
export const checkRules = (rules: Rule[], value: unknown): string[] =>
  rules.map((rule) => brokenMessage(rule, value)).filter((message) => message !== undefined);

/** The first message of each entry. */
export function firstMessages(validations: Validations | undefined | null, value: unknown, caption?: string): string[] {
  return entriesOf(validations).flatMap((entry) => {
    if (entry.required && !isPresent(value)) entry.requiredValid = false;
    return checkRules(rulesOf(entry, caption), value).slice(0, 1);
  });
}
