// Finds the relative imports of a built module. An installation has no compiler to ask.

const PATH = String.raw`['"](\.\.?/[^'"\s]*)['"]`;
/** The compiler writes each statement on one line, however many names it has. */
const STATEMENT = new RegExp(
  String.raw`^[ \t]*(?:import[ \t]*|(?:import|export)\b[^'"\r\n]*?\bfrom[ \t]*)${PATH}`,
  'gm',
);
const CALL = new RegExp(String.raw`(?<![\w$.])import\(\s*${PATH}\s*[,)]`, 'g');

const COMMENT = /\/\/.*|\/\*[^]*?\*\//;
const QUOTED = /'(?:\\.|[^'\\\n])*'|"(?:\\.|[^"\\\n])*"/;
/** A regular expression literal. After a value, the slash would be a division. */
const PATTERN =
  /\/(?<=(?:^|[(,=:[!&|?{};>]|\breturn)\s*\/)(?:\\.|\[(?:\\.|[^\]\\\n])*\]|[^/\\[\n])+\//;
const TOKEN = [COMMENT, QUOTED, PATTERN, /[`{}]/].map(({ source }) => source).join('|');
/** The text of a template up to its end or its next expression. */
const TEMPLATE_TEXT = /(?:\\[^]|\$(?!\{)|[^\\`$])*(`|\$\{)?/y;

/**
 * The source without its comments, regular expressions and template texts, which may contain
 * anything.
 */
function codeOf(source: string): string {
  const tokens = new RegExp(TOKEN, 'g');
  /** For each open brace, whether it belongs to an expression inside a template literal. */
  const braces: boolean[] = [];
  let code = '';
  let position = 0;
  for (let found = tokens.exec(source); found; found = tokens.exec(source)) {
    const [token] = found;
    code += source.slice(position, found.index) + (token.startsWith('/') ? ' ' : token);
    if (token === '{') braces.push(false);
    if (token === '`' || (token === '}' && braces.pop())) {
      TEMPLATE_TEXT.lastIndex = tokens.lastIndex;
      if (TEMPLATE_TEXT.exec(source)?.[1] === '${') braces.push(true);
      tokens.lastIndex = TEMPLATE_TEXT.lastIndex;
    }
    position = tokens.lastIndex;
  }
  return code + source.slice(position);
}

/** The paths of a module's import and re-export statements, and if asked of its `import()` calls. */
export function relativeImports(source: string, { withCalls = true } = {}): string[] {
  const code = codeOf(source);
  return (withCalls ? [STATEMENT, CALL] : [STATEMENT]).flatMap((form) =>
    Array.from(code.matchAll(form), ([, path = '']) => path),
  );
}
