export * from '../../messages/pageEvents.ts'
