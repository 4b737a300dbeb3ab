import { MARKDOWN_SCRIPT } from '../../messages/tools.ts'
import { pageMarkdown } from './markdown.ts'

Object.assign(globalThis, { [MARKDOWN_SCRIPT]: pageMarkdown })
