import type { OutputUnit, Schema, Validator } from '@cfworker/json-schema';
import type { ToolDefinition } from '../types.ts';
import { mended } from './mended-arguments.ts';

const validators = new WeakMap<object, Validator>();

/** The arguments as they fit. Fails with every mistake and its place, so that one more call is enough. */
export async function checkArguments(tool: ToolDefinition, input: unknown): Promise<unknown> {
  if (typeof input === 'string')
    throw new Error(`The arguments of ${tool.name} are no valid JSON. Send the call again.`);
  let validator = validators.get(tool.parameters);
  if (!validator) {
    const { Validator } = await import('@cfworker/json-schema');
    validator = new Validator(tool.parameters as Schema, '2020-12', false);
    validators.set(tool.parameters, validator);
  }
  const { valid, errors } = validator.validate(input);
  if (valid) return input;
  const meant = mended(input, tool.parameters);
  if (validator.validate(meant).valid) return meant;
  const mistakes = [...new Set(mistakesIn(errors).map(describe))].slice(0, mostMistakes);
  throw new Error(`The arguments of ${tool.name} don't fit ${mistakes.join('\n')}\nCorrect them and call it again.`);
}

const mostMistakes = 20;

/** These only say that something below them is wrong. */
const outer = new Set(['properties', 'items', 'prefixItems', 'allOf', '$ref', 'oneOf', 'anyOf', 'false']);

/** Of several possible shapes only what is wrong with the one that was meant. */
function mistakesIn(errors: readonly OutputUnit[]): OutputUnit[] {
  const at = errors.findIndex(({ keyword }) => keyword === 'oneOf' || keyword === 'anyOf');
  const choice = errors[at];
  if (!choice) {
    return errors.filter(({ keyword }, index) =>
      // A schema for all other members says itself what is wrong with them; mostly there may be none.
      keyword === 'additionalProperties' ? errors[index + 1]?.keyword === 'false' : !outer.has(keyword),
    );
  }
  const shapes = new Map<string, OutputUnit[]>();
  let end = at + 1;
  let shape: OutputUnit[] = [];
  for (; end < errors.length; end++) {
    const error = errors[end]!;
    const isBelow = error.keywordLocation.startsWith(`${choice.keywordLocation}/`);
    const isInside = `${error.instanceLocation}/`.startsWith(`${choice.instanceLocation}/`);
    // What forbids a member bears no place in the schema.
    if (!isInside || (!isBelow && error.keyword !== 'false')) break;
    if (isBelow) {
      const [name = ''] = error.keywordLocation.slice(choice.keywordLocation.length + 1).split('/');
      shape = shapes.get(name) ?? [];
      shapes.set(name, shape);
    }
    shape.push(error);
  }
  return [
    ...mistakesIn(errors.slice(0, at)),
    ...meantShape(choice, [...shapes.values()]),
    ...mistakesIn(errors.slice(end)),
  ];
}

function meantShape({ instanceLocation }: OutputUnit, shapes: readonly OutputUnit[][]): OutputUnit[] {
  const isName = ({ keyword, instanceLocation: place }: OutputUnit) =>
    keyword === 'const' && place.slice(0, place.lastIndexOf('/')) === instanceLocation;
  const named = shapes.filter((errors) => !errors.some(isName));
  if (named.length === 0 && shapes.length > 0) return shapes.flatMap((errors) => errors.filter(isName));
  const [meant = []] = named.map(mistakesIn).toSorted((one, other) => one.length - other.length);
  return meant;
}

function describe({ instanceLocation, keyword, error }: OutputUnit): string {
  const place = instanceLocation.replace(/^#\/?/, '');
  const [, name] = keyword === 'additionalProperties' ? (/^Property ("[^]*") does/.exec(error) ?? []) : [];
  return `${place ? `at "${place}": ` : 'as a whole: '}${name ? `There is no ${name} here.` : error}`;
}
