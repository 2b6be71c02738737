/** From the bottom up: a folder imports only from those before it. */
const order = {
  main: `files images export cloud account billing library generation canvas ratio-adaptation sync storage workflow
    updates window handlers`,
  renderer: 'utils ui works page workspaces personal-canvas infinite-canvas settings account app-shell',
};

const keepOrder = Object.entries(order).flatMap(([root, names]) =>
  names.split(/\s+/).map((folder, index, folders) => {
    const regex = `^(\\.\\./)+(${folders.slice(index + 1).join('|') || ' '})/`;
    const patterns = [{ regex, message: 'This folder lies below that one.' }];
    return { files: [`${root}/${folder}/**`], rules: { 'no-restricted-imports': ['error', { patterns }] } };
  }),
);

export default {
  plugins: ['typescript', 'unicorn', 'oxc', 'import', 'promise', 'react', 'jsx-a11y', 'vitest'],
  categories: { correctness: 'error', suspicious: 'error' },
  rules: {
    'react/rules-of-hooks': 'error',
    'typescript/no-floating-promises': 'error',
    'typescript/no-misused-promises': 'error',
    'typescript/switch-exhaustiveness-check': 'error',
    'react/react-in-jsx-scope': 'off',
    'import/no-unassigned-import': 'off',
    'typescript/no-unsafe-type-assertion': 'off',
    'typescript/consistent-return': 'off',
    'typescript/no-unnecessary-type-conversion': 'off',
    'unicorn/consistent-function-scoping': 'off',
    'vitest/require-to-throw-message': 'off',
    'jsx-a11y/prefer-tag-over-role': 'off',
  },
  ignorePatterns: ['dist', '.cache', '.data'],
  overrides: keepOrder,
};
