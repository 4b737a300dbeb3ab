import type { BridgeTool } from '../agent/tools/registry.ts'

const forApps = () => import('./forApps.ts')

export const skillTools: BridgeTool[] = [
  {
    tool: {
      name: 'list_skills',
      description:
        'List the skills the user recorded in Corvella (a named, replayable browser task), with their steps, the values each one asks for, and whether it may run without the user watching.',
      input_schema: { type: 'object', properties: {}, additionalProperties: false },
    },
    needsTab: false,
    describe: () => 'Listing recorded skills',
    run: async () => (await forApps()).listForApp(),
  },
  {
    tool: {
      name: 'run_skill',
      description: `Run one of the user's recorded skills (see list_skills) in the selected tab. Only skills marked "Allow running without me" run this way. If a step no longer matches the page, the result says which one; then finish the remaining steps yourself with the browser tools.`,
      input_schema: {
        type: 'object',
        properties: {
          name: { type: 'string', description: 'The skill name from list_skills' },
          params_json: {
            type: 'string',
            description:
              'A JSON object with the values that the skill asks for, such as {"Email": "ada@example.com"}. Use {} when it asks for none.',
          },
        },
        required: ['name'],
        additionalProperties: false,
      },
    },
    needsTab: false,
    describe: ({ name }) => `Running skill "${name}"`,
    run: async ({ name, params_json = '' }, { win, answerBy }) =>
      (await forApps()).runForApp(win, String(name), String(params_json), answerBy),
  },
]
