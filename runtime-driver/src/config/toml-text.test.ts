/*
 * Compares changed TOML texts with the hand-written original as whole strings, so that a lost
 * comment, a moved row or another line ending makes a test fail. Where the layout may vary, the
 * result is read back with `readToml` and its values are compared, as in the long run of random
 * changes, which `merged` repeats on plain objects.
 */
import { expect, test } from 'vitest';
import { changeToml, readToml, TomlMistake } from './toml-text.ts';

/**
 * The closing replace makes the last row `shelf = "B7"`, since two quoted strings side by side are
 * no TOML value.
 */
const HAND_WRITTEN = `# Kanzlei Weber: settings of the office
# Do not delete!

[ui]
  language = 'en'   # for now

# The models the firm has agreed on.
# See the memo of 3 May.
[model]
default_provider="deepseek"
default_model   = "deepseek-v4-pro" # cheaper
enabled_patterns = [
  "deepseek/deepseek-v4-pro", # drafts
  "moonshot/kimi-k3",
]

[custom.archive]
since = 2019-05-01
shelf = 'B''7'
`.replace("'B''7'", '"B7"');

test.each<[string, Record<string, unknown>, [string, string]]>([
  ['a value is replaced where it stands', { ui: { language: 'zh-CN' } }, [`'en'   # for now`, `'zh-CN'   # for now`]],
  [
    'a new key comes behind its own section, not behind the comment of the next one',
    { ui: { name: 'x' } },
    ['# for now\n', '# for now\n  name = "x"\n'],
  ],
  [
    'a key without a value goes, its neighbours stay',
    { model: { default_provider: undefined } },
    ['default_provider="deepseek"\n', ''],
  ],
  [
    'a new section is appended',
    { providers: { 'office-llm': { base_url: 'http://10.0.0.5/v1', models: [{ id: 'm' }] } } },
    [
      'shelf = "B7"\n',
      'shelf = "B7"\n\n[providers]\n\n[providers.office-llm]\nbase_url = "http://10.0.0.5/v1"\nmodels = [ { id = "m" } ]\n',
    ],
  ],
])('%s', (_name, changes, [before, after]) => {
  // `replace` returns the text as it is when it finds nothing, so a mistyped `before` would
  // otherwise expect an unchanged file.
  expect(HAND_WRITTEN).toContain(before);
  expect(changeToml(HAND_WRITTEN, changes)).toBe(HAND_WRITTEN.replace(before, after));
  // The same in a file from Windows.
  const windows = (text: string) => text.replaceAll('\n', '\r\n');
  expect(changeToml(windows(HAND_WRITTEN), changes)).toBe(windows(HAND_WRITTEN.replace(before, after)));
});

test('a change that changes nothing leaves every byte', () => {
  const odd = '\n\n[ a . "b" ]\n x=1\n\n\n#end';
  // `x` is 1 already and `c` isn't there, so the text comes back before `finish` could add a
  // newline.
  expect(changeToml(odd, { a: { b: { x: 1 } }, c: undefined })).toBe(odd);
});

test('text that only looks like a section is no section', () => {
  const text = 'note = """\n[ui]\nold = 1\n"""\n\n[ui]\nlanguage = "en"\n';
  // `addRows` takes the first line that reads as `[ui]`, here the one inside the string, and puts
  // the row behind the closing quotes, outside both sections. The values have to come out right
  // nonetheless.
  const changed = changeToml(text, { ui: { size: 2 } });
  expect(readToml(changed)).toEqual({ note: '[ui]\nold = 1\n', ui: { language: 'en', size: 2 } });
});

test('a mistake names its place and not its line, which may hold a key', () => {
  // Column 11 is the second `=`.
  expect(() => readToml('[providers.x]\napi_key = = "sk-secret"\n')).toThrow(/^line 2, column 11: /);
  expect(() => readToml('[providers.x]\napi_key = = "sk-secret"\n')).not.toThrow(/sk-secret/);
});

test.each([
  ['take long', 60_000],
  ['nest too deep to be saved', 1500],
])('settings that %s end as a mistake', (_name, dots) => {
  // 1500 dots nest far deeper than the 100 levels `plain` goes down.
  const text = `a${'.a'.repeat(dots)} = 1`;
  expect(() => readToml(text)).toThrow(TomlMistake);
  expect(() => changeToml(text, { ui: { language: 'en' } })).toThrow(TomlMistake);
  expect(readToml('a = 1')).toEqual({ a: 1 });
});

test('many random changes end in the wanted values', () => {
  // A fixed seed repeats the same changes in every run. The first draw is 7 * 48271 = 337897, and
  // its remainder by 6 is 1: section `b.c`.
  let seed = 7;
  const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below;
  const keys = ['a', 'b.c', '键', 'x-1', 'language', 'model'];
  const value = (): unknown =>
    [1, 'text "q" \\ é\n2', true, undefined, ['p/q', 'r'], { in: 'ner', 'a b': [{ id: 'x' }] }, {}][random(7)];
  for (let run = 0; run < 300; run++) {
    let text = HAND_WRITTEN;
    let wanted = readToml(text);
    for (let step = 0; step < 4; step++) {
      const section = keys[random(6)] ?? '';
      const key = keys[random(6)] ?? '';
      const next = value();
      text = changeToml(text, { [section]: { [key]: next } });
      wanted = merged(wanted, section, key, next);
      expect(readToml(text), text).toEqual(wanted);
    }
    expect(text).toContain('# Kanzlei Weber: settings of the office\n# Do not delete!\n');
  }
});

/**
 * Spreading one level is enough, because the tables drawn above hold no further tables. Removing a
 * key from a missing section leaves that section empty, as `merge` does.
 */
function merged(values: Record<string, unknown>, section: string, key: string, next: unknown) {
  const table = { ...(values[section] as Record<string, unknown>) };
  const old = table[key];
  const both = [old, next].every((entry) => typeof entry === 'object' && !Array.isArray(entry));
  if (next === undefined) delete table[key];
  else table[key] = both ? { ...(old as object), ...(next as object) } : next;
  return { ...values, [section]: table };
}
