import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { InstantAnswer } from '../../messages/searchbar.ts'
import { mainItem, topicItems } from './instantAnswerItems.ts'

const answer = (known: Partial<InstantAnswer>): InstantAnswer => ({
  AnswerType: '',
  Answer: '',
  answerTitle: '',
  Abstract: '',
  AbstractURL: '',
  Heading: '',
  Image: '',
  ImageIsLogo: false,
  Entity: '',
  RelatedTopics: [],
  Results: [],
  ...known,
})

test('an answer loses its markup, and a subject keeps its picture', () => {
  const direct = mainItem('my ip', answer({ Answer: 'It is <a href="x">1.2.3.4</a>' }))
  assert.deepEqual(
    [direct?.title, direct?.descriptionBlock, direct?.url],
    ['It is 1.2.3.4', 'Answer', 'my ip'],
  )

  const subject = {
    Heading: 'Rome',
    Abstract: 'A city.',
    AbstractURL: 'https://a.example/Rome',
    Image: '/i/r.png',
  }
  const item = mainItem('rome', answer(subject))
  assert.deepEqual(
    [item?.title, item?.url, item?.image],
    ['Rome', subject.AbstractURL, 'https://duckduckgo.com/i/r.png'],
  )
  assert.equal(mainItem('rome', answer({ ...subject, ImageIsLogo: true }))?.image, undefined)
  assert.equal(mainItem('rome', answer({ Heading: 'Rome' })), undefined)
})

test('the currencies of a country are listed with their codes', () => {
  const currencies = answer({ AnswerType: 'currency_in', Answer: { CHF: 'Swiss Franc', EUR: 'Euro' } })
  assert.equal(mainItem('currency in', currencies)?.title, 'Swiss Franc (CHF), Euro (EUR)')
})

test('a topic leads to its article', () => {
  const RelatedTopics = [
    {
      Result: '<a href="x">Mercury (planet)</a> The first planet.',
      Text: 'Mercury (planet) The first planet.',
      FirstURL: 'https://duckduckgo.com/Mercury_(planet)/',
    },
    { Result: 'Other', Text: 'Other thing', FirstURL: 'https://a.example/other' },
  ]
  const items = topicItems(answer({ RelatedTopics }))
  assert.deepEqual(
    items.map(({ title, descriptionBlock, url }) => [title, descriptionBlock, url]),
    [
      ['Mercury (planet)', ' The first planet.', 'https://en.wikipedia.org/wiki/Mercury_(planet)'],
      ['Other', ' thing', 'https://a.example/other'],
    ],
  )
})
