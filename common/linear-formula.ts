/** Formulas are drawn in two dimensions. Read as a line, 本金 over 365 must not become 本金365. */

const bracketed = (term: string) => (/[\s+\-−–*×·/÷=]/.test(term.trim()) ? `(${term.trim()})` : term.trim());

export const fraction = (over: string, under: string): string => `${bracketed(over)}/${bracketed(under)}`;
export const power = (base: string, exponent: string): string => `${bracketed(base)}^${bracketed(exponent)}`;
export const root = (term: string, degree = ''): string => `${degree.trim()}√${bracketed(term)}`;
